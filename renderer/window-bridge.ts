import type { Bridge } from '../bridge/bridge.ts'

declare global {
  /** Put into the page before its own code runs. */
  var bridge: Bridge
}

export const windowBridge = globalThis.bridge
