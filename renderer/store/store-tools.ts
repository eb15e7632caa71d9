import type { Bridge } from '../../bridge/bridge.ts'
import type { Clock } from '../../bridge/clock.ts'
import type { AppStore } from './actions.ts'
import type { UnsentWords } from './composer/unsent-words.ts'
import type { AppState, ChatState } from './state.ts'
import type { TurnCounts } from './turn-counts.ts'

type Change = Partial<AppState>

/** What each group of actions works with. */
export interface StoreTools {
  bridge: Bridge
  clock: Clock
  /** The store now: read it again after every await. */
  get(): AppStore
  set(change: Change | ((state: AppStore) => Change)): void
  /** Lays the patch's fields over one chat's record, which begins as `EMPTY_CHAT`. */
  changeChat(key: string, patch: Partial<ChatState> | ((chat: ChatState) => Partial<ChatState>)): void
  /** The chat's record, or `EMPTY_CHAT`. */
  chat(key: string): ChatState
  /** Called before a request; what it gives back tells whether the reply still counts. */
  sameEpoch(): () => boolean
  /** The same, for what belongs to the selected companion. */
  sameCompanion(): () => boolean
  /** Called after every change, for the life of the store. */
  onChange(listener: (now: AppStore, before: AppStore) => void): void
  turns: TurnCounts
  unsent: UnsentWords
}
