let name: string | undefined

/**
 * Node keeps the zone that it started in, also on a computer that has travelled since. It looks again whenever `TZ` is
 * touched. Gives the zone's name.
 */
export function followComputersZone(): string {
  if (process.env.TZ === undefined) delete process.env.TZ
  name = Intl.DateTimeFormat().resolvedOptions().timeZone
  return name
}

/** As it was when somebody last looked: asking for it takes long. */
export const computersZone = () => name ?? followComputersZone()
