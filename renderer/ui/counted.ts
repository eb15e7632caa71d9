// A number with its word: "1 file", "2 files".

export const oneOr = (count: number, one: string, many = `${one}s`) => (count === 1 ? one : many)

export const counted = (count: number, one: string, many?: string) => `${count} ${oneOr(count, one, many)}`

/** With the thousands set apart, as the person's locale does it. */
export const countedLarge = (count: number, one: string, many?: string) =>
  `${count.toLocaleString()} ${oneOr(count, one, many)}`
