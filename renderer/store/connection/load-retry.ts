import type { StoreTools } from '../store-tools.ts'

const STEP_MS = 2000
const MOST_RETRIES = 3

/** Reads the companion list again after 2, 4 and 6 s, while the epoch and the connection last. */
export function loadRetry({ get, clock }: StoreTools, load: () => void) {
  let failures = { epoch: -1, count: 0 }
  let waitingIn = -1

  return {
    succeeded() {
      failures = { epoch: -1, count: 0 }
    },
    /** False when it was tried often enough, or can't be now. */
    again(): boolean {
      const epoch = get().backendEpoch
      if (waitingIn === epoch) return true
      const count = failures.epoch === epoch ? failures.count + 1 : 1
      if (count > MOST_RETRIES || get().connection?.status !== 'ready') {
        failures = { epoch: -1, count: 0 }
        return false
      }
      failures = { epoch, count }
      waitingIn = epoch
      clock.after(STEP_MS * count, () => {
        if (waitingIn === epoch) waitingIn = -1
        if (get().backendEpoch === epoch && get().connection?.status === 'ready') load()
      })
      return true
    },
  }
}
