/** Said by the thread that imports, and for it when it ends while it writes. */
export const notFullyUndone = (message: string) =>
  new Error(`The import failed and couldn't be fully undone: ${message}`)
