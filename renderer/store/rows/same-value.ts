/** Whether two values of plain data hold the same. */
function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every(key => Object.hasOwn(b, key) && sameValue(a[key as keyof typeof a], b[key as keyof typeof b]))
  )
}

/** The held value when the next one holds the same, so that nothing is drawn again for it. */
export const keepSame = <Value>(held: Value, next: Value): Value => (sameValue(held, next) ? held : next)
