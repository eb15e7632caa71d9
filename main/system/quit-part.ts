/** A room's part of the quit, in the order in which it happens. */
export interface QuitPart {
  /** Ends at once what only waits for the person, and tells what takes longer that the end has come. */
  cancel?: (() => void)[]
  /** Each completes when its work has ended; they run side by side. */
  close?: (() => Promise<unknown>)[]
  /** Makes usable again what was closed, when the application stays after all. */
  reopen?: (() => void)[]
}

/** What all rooms own together. */
export type OwnedWork = Required<QuitPart>
