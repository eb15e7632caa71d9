// Where each chat's replies run: what the person chose, how the last one was taken, and who was last seen at it.
import { isDeepStrictEqual } from 'node:util'
import type {
  ExecutionObservation,
  ExecutionState,
  ExecutionTarget,
  PendingDelivery,
} from '../../bridge/records/execution.ts'
import type { Settings } from '../settings/settings-store.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { isApplication, judgeOwner } from './owner/owner-evidence.ts'
import { isExecutionTarget, readStoredStates } from './stored-states.ts'

const FRESH_MS = 30_000

/** The one that took the last reply. Whenever its network was gone for a moment, it has a new connection. */
const isChosenComputer = ({ provenance, selected }: ExecutionState, { deviceId, connectionId }: ExecutionObservation) =>
  provenance === 'selected' &&
  selected.kind === 'computer' &&
  selected.deviceId === deviceId &&
  !isApplication(connectionId)

type Patch = { [Field in keyof ExecutionState]?: ExecutionState[Field] | undefined }

/**
 * One record a chat, kept in the settings for each revision of the connection. Every operation is one step of the event
 * loop and gives a copy; when the settings can't be written, it fails and nothing has changed.
 */
export class ExecutionStates {
  readonly #settings: Settings
  readonly #clock: Clock
  /** The connection's revision whose states are loaded. */
  #scope: string | undefined
  #states: ReadonlyMap<string, ExecutionState> = new Map()
  #lastRevision = 0
  /** The newest status of Ruror Oviva that was taken, by chat. */
  #remoteRevisions = new Map<string, number>()

  constructor(settings: Settings, clock: Clock = systemClock) {
    this.#settings = settings
    this.#clock = clock
  }

  /** A confirmation that is no longer fresh reads as unknown. */
  getExecutionState(chatId: string): ExecutionState {
    this.#synchronize()
    const state = structuredClone(this.#states.get(chatId) ?? this.#begin(chatId))
    const fresh = state.observed && this.#clock.now() - state.observed.observedAt <= FRESH_MS
    if (state.status !== 'confirmed' || fresh) return state
    return { ...state, status: 'unknown', detail: 'Last known location; fresh ownership evidence is required.' }
  }

  /** Records the person's choice. A chat with an unsettled message keeps its place. */
  selectExecution(chatId: string, target: ExecutionTarget): ExecutionState {
    const state = this.getExecutionState(chatId)
    if (state.pendingDelivery) return state
    if (!isExecutionTarget(target)) return this.blockExecution(chatId, 'Invalid execution target.')
    return this.#update(chatId, {
      selected: structuredClone(target),
      provenance: target.kind === 'follow-owner' ? 'owner' : undefined,
      selectedConnectionId: undefined,
      desktopConnectionId: undefined,
      moveFrom: undefined,
      detail: undefined,
      pendingDelivery: undefined,
      status: 'unknown',
    })
  }

  /** Where the chat's next reply runs, with "default" resolved. */
  conversationTarget(chatId: string): ExecutionTarget {
    const { selected } = this.getExecutionState(chatId)
    if (selected.kind !== 'default') return selected
    const computer = this.executionTarget()
    return computer ? { kind: 'computer', ...computer } : { kind: 'desktop' }
  }

  /** Of the chats whose last reply was begun from here at another place. */
  leftElsewhere(): ExecutionState[] {
    this.#synchronize()
    return [...this.#states.values()].filter(({ provenance }) => provenance === 'selected')
  }

  /** Whether the connection is, or was, this application's own runtime. */
  isHere(connectionId: string | null): boolean {
    return this.#settings.isOwnRuntime(connectionId)
  }

  /** The computer that was chosen for all chats; null when there is none. */
  executionTarget(): { deviceId: string; name: string } | null {
    const { backend, executionComputer } = this.#settings.getConnectionConfig()
    return backend === 'cloud' && executionComputer
      ? { deviceId: executionComputer.deviceId, name: executionComputer.name }
      : null
  }

  /** Takes in a runtime status, asked for `conversationId` as the backend names the chat. */
  observeExecution(chatId: string, reply: unknown, conversationId: string): ExecutionState {
    const state = this.getExecutionState(chatId)
    if (state.pendingDelivery) return state
    const known = this.#remoteRevisions.get(chatId) ?? -1
    const verdict = judgeOwner(reply, conversationId, known, this.#clock.now())
    if (verdict.kind === 'outdated') return state
    if (verdict.revision !== undefined) this.#remoteRevisions.set(chatId, verdict.revision)
    if (verdict.kind !== 'confirmed') return this.#update(chatId, { status: verdict.kind, detail: verdict.detail })
    const { observed } = verdict
    return this.#update(chatId, {
      status: 'confirmed',
      observed,
      detail: undefined,
      ...(isChosenComputer(state, observed) && { selectedConnectionId: observed.connectionId }),
    })
  }

  /** The last reply was taken by this application's own runtime. */
  recordDesktopExecution(chatId: string, connectionId?: string): ExecutionState {
    return this.#update(chatId, {
      provenance: 'desktop',
      moveFrom: undefined,
      detail: undefined,
      observed: null,
      status: 'unknown',
      ...(connectionId && { desktopConnectionId: connectionId }),
    })
  }

  /** The last reply was taken by the chosen place. */
  recordSelectedExecution(chatId: string, connectionId?: string): ExecutionState {
    return this.#update(chatId, {
      selected: this.conversationTarget(chatId),
      provenance: 'selected',
      selectedConnectionId: connectionId || undefined,
      desktopConnectionId: undefined,
      moveFrom: undefined,
    })
  }

  /** The person chose a place while this connection, or nobody, had the conversation. */
  acknowledgeExecutionMove(chatId: string, connectionId: string | null): ExecutionState {
    return this.#update(chatId, { moveFrom: { connectionId } })
  }

  completeExecutionDelivery(chatId: string): ExecutionState {
    return this.#update(chatId, { pendingDelivery: undefined, detail: undefined, status: 'unknown' })
  }

  markExecutionUnknown(chatId: string, detail: string): ExecutionState {
    const state = this.getExecutionState(chatId)
    return state.status === 'blocked' ? state : this.#update(chatId, { status: 'unknown', detail })
  }

  /** Holds the chat; with a `pendingDelivery` until that is settled. */
  blockExecution(chatId: string, detail: string, pendingDelivery?: PendingDelivery): ExecutionState {
    return this.#update(chatId, { status: 'blocked', detail, ...(pendingDelivery && { pendingDelivery }) })
  }

  #begin(chatId: string): ExecutionState {
    const state = newExecutionState(chatId, ++this.#lastRevision)
    this.#states = new Map(this.#states).set(chatId, state)
    return state
  }

  #update(chatId: string, patch: Patch): ExecutionState {
    const before = this.getExecutionState(chatId)
    const after = withoutAbsent({ ...before, ...patch, revision: ++this.#lastRevision })
    const next = new Map(this.#states).set(chatId, after)
    if (!isDeepStrictEqual(durable(before), durable(after))) {
      this.#settings.saveConversationExecution(this.#scope!, Object.fromEntries(next))
    }
    this.#states = next
    return structuredClone(after)
  }

  /** Loads the states that belong to the connection as it is set now. */
  #synchronize(): void {
    const scope = this.#settings.getSettings().connectionRevision || 'initial'
    if (scope === this.#scope) return
    const stored = readStoredStates(this.#settings.loadConversationExecution(scope))
    this.#lastRevision = Math.max(this.#lastRevision, ...stored.map(([, state]) => state.revision))
    this.#states = new Map(
      stored.map(([conversationId, { detail, status, ...state }]) => {
        const held = status === 'blocked'
        const loaded: ExecutionState = {
          ...state,
          conversationId,
          status: held ? 'blocked' : 'unknown',
          ...(held && detail !== undefined && { detail }),
          revision: ++this.#lastRevision,
        }
        return [conversationId, loaded]
      }),
    )
    this.#scope = scope
    this.#remoteRevisions = new Map()
  }
}

/** Of a chat whose place nobody has chosen or seen. */
export function newExecutionState(conversationId: string, revision: number): ExecutionState {
  return { conversationId, selected: { kind: 'default' }, observed: null, status: 'unknown', revision }
}

/** What is worth a write: not the counter, and not when somebody was seen. */
function durable({ revision: _revision, observed, ...state }: ExecutionState) {
  return { ...state, observed: observed && { ...observed, observedAt: 0 } }
}

const withoutAbsent = (state: Patch): ExecutionState =>
  Object.fromEntries(Object.entries(state).filter(([, value]) => value !== undefined)) as unknown as ExecutionState
