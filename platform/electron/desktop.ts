// The login in which this process shows its window and meets the person's other programs.
const VARIABLES = [
  'DISPLAY',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_RUNTIME_DIR',
  'XDG_SESSION_TYPE',
  'DBUS_SESSION_BUS_ADDRESS',
]

export type Desktop = Record<string, string | undefined>

export const desktopHere = (): Desktop => Object.fromEntries(VARIABLES.map(name => [name, process.env[name]]))

/** Gives whether there is another display now; one without a display changes nothing. */
export function takeDesktop(desktop: Desktop): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  if (!desktop.DISPLAY && !desktop.WAYLAND_DISPLAY) return false
  for (const name of VARIABLES) {
    if (desktop[name] === undefined) delete process.env[name]
    else process.env[name] = desktop[name]
  }
  return desktop.DISPLAY !== DISPLAY || desktop.WAYLAND_DISPLAY !== WAYLAND_DISPLAY
}
