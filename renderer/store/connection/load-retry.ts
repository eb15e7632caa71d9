import type { StoreTools } from '../store-tools.ts'

const STEP_MS = 2000
const QUIET_RETRIES = 3

/** Reads the companion list again after 2, 4 and 6 s, and then every 8 s, while the epoch and the connection last. */
export function loadRetry({ get, clock }: StoreTools, load: () => void) {
  let failures = { epoch: -1, count: 0 }
  let waitingIn = -1

  return {
    succeeded() {
      failures = { epoch: -1, count: 0 }
    },
    /** Has it read again. Gives whether the person is to hear of the failure, which is once. */
    failed(): boolean {
      const epoch = get().backendEpoch
      if (waitingIn === epoch) return false
      if (get().connection?.status !== 'ready') {
        failures = { epoch: -1, count: 0 }
        return true
      }
      const count = failures.epoch === epoch ? failures.count + 1 : 1
      failures = { epoch, count }
      waitingIn = epoch
      clock.after(STEP_MS * Math.min(count, QUIET_RETRIES + 1), () => {
        if (waitingIn === epoch) waitingIn = -1
        if (get().backendEpoch === epoch && get().connection?.status === 'ready') load()
      })
      return count === QUIET_RETRIES + 1
    },
  }
}
