/** A copy of a stored map in which `key` has `value`, or is gone when there is none. */
export function withEntry<T>(map: Record<string, T> | undefined, key: string, value: T | null | undefined) {
  const next = { ...map }
  if (value === null || value === undefined) delete next[key]
  else next[key] = value
  return next
}

/** A copy without the keys that begin with `prefix`. */
export function withoutPrefix<T>(map: Record<string, T> | undefined, prefix: string): Record<string, T> {
  return Object.fromEntries(Object.entries(map ?? {}).filter(([key]) => !key.startsWith(prefix)))
}

/** A copy of a stored list in which `item` stands once, or not at all. */
export function withMember<T>(list: readonly T[] | undefined, item: T, member: boolean): T[] {
  if (!member) return (list ?? []).filter(other => other !== item)
  return list?.includes(item) ? [...list] : [...(list ?? []), item]
}
