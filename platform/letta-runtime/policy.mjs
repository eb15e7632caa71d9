// What this build of the runtime promises to whoever starts it. Part of its identity: its digest is checked.
export const policy = {
  /** Nothing is installed, updated or reported by itself. */
  selfUpdate: false,
  telemetry: false,
  /** A turn that was interrupted is closed off at the next start, never resumed. */
  resumeInterruptedTurns: false,
}
