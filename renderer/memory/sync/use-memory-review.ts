// The steps of a reviewed save: what is outstanding, the exact texts of what was chosen, one save, and its outcome.
import { useEffect, useRef, useState } from 'react'
import {
  type MemoryInventory,
  type MemoryProposal,
  type MemorySaveOutcome,
  REVIEW_MARKER,
} from '../../../bridge/requests/memory.ts'
import type { MemoryFence } from '../../store/actions.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge, useStoreApi } from '../../store/use-app-store.tsx'

/**
 * Counted in code points, not UTF-16 units, so the cut can't split an emoji's surrogate pair.
 */
const LONGEST_REASON = 400
const UNAVAILABLE =
  'The reviewed operation is unavailable. Check the connection and save outcome; do not repeat an uncertain save.'

interface ReviewState {
  open: boolean
  inventory: MemoryInventory | null
  /** In the order in which they were ticked. */
  selected: string[]
  proposal: MemoryProposal | null
  consent: boolean
  /**
   * Set as the save is sent and kept even if the request fails, because a failed answer doesn't
   * prove that nothing was saved.
   */
  submitted: boolean
  busy: boolean
  error: string | null
  result: MemorySaveOutcome | null
}

const CLOSED: ReviewState = {
  open: false,
  inventory: null,
  selected: [],
  proposal: null,
  consent: false,
  submitted: false,
  busy: false,
  error: null,
  result: null,
}

/** Only what was written for the person is shown to them. */
function reasonOf(failure: unknown): string {
  // Takes what follows the first marker, up to a second one if there is any. Without a marker this
  // is undefined; an empty reason stays empty.
  const reason = requestFailure(failure).split(REVIEW_MARKER)[1]
  return reason === undefined ? UNAVAILABLE : [...reason].slice(0, LONGEST_REASON).join('')
}

export type Review = ReturnType<typeof useMemoryReview>

export function useMemoryReview(agentId: string) {
  const bridge = useBridge()
  const store = useStoreApi()
  const [state, setState] = useState(CLOSED)
  // Number of the latest request; raising it makes the answers to earlier ones stale.
  const requests = useRef(0)
  // What the store held when the save was sent, kept for later outcome checks too.
  const fence = useRef<MemoryFence | null>(null)
  const { inventory, selected, proposal } = state
  // Merges into the latest state, since answers arrive after the render whose values this closure
  // holds.
  const change = (fields: Partial<ReviewState>) => setState(now => ({ ...now, ...fields }))

  // After unmounting, no pending answer counts as the newest, so none reaches the store.
  useEffect(() => () => void requests.current++, [])

  // The request is already under way when it gets here. Its answer, failure and end of busy count
  // only while no newer request, closing or unmounting has come in between.
  async function run<Answer>(request: Promise<Answer>, accept: (answer: Answer) => void) {
    const own = ++requests.current
    const { backendEpoch } = store.getState()
    const isNewest = () => own === requests.current
    change({ busy: true, error: null })
    try {
      const answer = await request
      // An answer from before a reconnect is treated as a failure. This text carries no marker, so
      // the person reads UNAVAILABLE instead.
      if (store.getState().backendEpoch !== backendEpoch) throw new Error('The connection was lost meanwhile.')
      if (isNewest()) accept(answer)
    } catch (failure) {
      if (isNewest()) change({ error: reasonOf(failure) })
    }
    // An older request must not clear the busy state of the one that replaced it.
    if (isNewest()) change({ busy: false })
  }

  function acceptOutcome(result: MemorySaveOutcome) {
    change({ result })
    if (fence.current) store.getState().acceptMemorySave(result, fence.current)
  }

  return {
    ...state,
    start() {
      setState({ ...CLOSED, open: true })
      void run(bridge.inspectMemoryChanges(agentId), inventory => change({ inventory }))
    },
    // Adds at the end, so the order of ticking is what preview sends.
    tick: (path: string, ticked: boolean) =>
      change({ selected: ticked ? [...selected, path] : selected.filter(other => other !== path) }),
    preview() {
      if (inventory)
        void run(bridge.previewMemorySave(agentId, inventory.token, selected), proposal => change({ proposal }))
    },
    approve: (consent: boolean) => change({ consent }),
    save() {
      if (!proposal) return
      // Read before the request goes out; read on arrival, it would match a newer memory and hide
      // that anything had changed.
      const { memoryRequestRevision, memory } = store.getState()
      fence.current = { revision: memoryRequestRevision(), memory }
      change({ submitted: true })
      void run(bridge.applyMemorySave(agentId, proposal.token), acceptOutcome)
    },
    checkOutcome() {
      if (proposal) void run(bridge.memorySaveOutcome(agentId, proposal.token), acceptOutcome)
    },
    // Shows the outcome without passing it to the store, as the receipt may belong to an earlier
    // save.
    lookUp: (receipt: string) => void run(bridge.memorySaveOutcome(agentId, receipt), result => change({ result })),
    close() {
      // Drops the answer of a running request but doesn't cancel it; a save already sent may still
      // happen.
      requests.current++
      setState(CLOSED)
    },
  }
}
