import { ManualClock } from '../../bridge/manual-clock.ts'
import { createAppStore } from './app-store.ts'
import { type Replies, scriptedBridge } from './scripted-bridge.ts'
import type { WindowStorage } from './unsent-storage.ts'

/** A store with a clock that is moved by hand and a main process that answers as the test says. */
export function scriptedStore(replies: Replies = {}, storage?: WindowStorage) {
  const scripted = scriptedBridge(replies)
  const clock = new ManualClock()
  const store = createAppStore(scripted.bridge, clock, storage)
  scripted.bridge.onEvent(event => store.getState().handleEvent(event))
  return { ...scripted, clock, store, get: store.getState }
}

/** The same after its first reads, with the first companion selected. */
export async function startedStore(replies: Replies = {}, storage?: WindowStorage) {
  const scripted = scriptedStore(replies, storage)
  await scripted.get().bootstrap()
  await settled()
  return scripted
}

/** Lets every reply that was given arrive, with what follows from it. */
export const settled = () => new Promise(resolve => setTimeout(resolve, 0))
