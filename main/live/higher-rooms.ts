import type { RuntimeEndpoint } from '../runtime/runtime-manager.ts'
import type { RuntimeBackend } from './cloud-link.ts'

/** As what this computer presents itself to the account. */
export interface ComputerIdentity {
  name: string
  deviceId: string | null
  /** The connection's revision. */
  account: string
}

/**
 * What other rooms do when the connection changes. Each hands in its own when it is made, with
 * `live.connection.serve({ … })`; what nobody serves is left out. All but the last return at once.
 */
export interface HigherRooms {
  /** Another runtime answers now, so a command that may have run in the one before runs no more. */
  clearQuarantineForNewRuntime(runtimeIdentity: string): void
  releaseCommandSlots(): void
  forgetModImport(): void
  /** Where the channel gateway finds the runtime, and whether it starts at once. */
  setGatewayTarget(target: (RuntimeEndpoint & RuntimeBackend) | null, startNow: boolean): void
  /** Offers this computer to the account as a place for turns, or takes it back. */
  setComputerListener(backend: RuntimeBackend | null, on: boolean, identity: ComputerIdentity | null): void
  releaseAllMoveDestinations(reason: string): void
  /** Watches the moves again that were under way. */
  resumeMoveWatching(): Promise<void>
}
