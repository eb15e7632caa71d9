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

/** "2026-12-26T14:05+01:00": models read a time out as it stands, so they are given that on the person's clock. */
export function onTheClock(ms: number): string {
  const ahead = -new Date(ms).getTimezoneOffset()
  const time = new Date(ms + ahead * 60_000).toISOString().slice(0, 16)
  return `${time}${ahead < 0 ? '-' : '+'}${new Date(Math.abs(ahead) * 60_000).toISOString().slice(11, 16)}`
}
