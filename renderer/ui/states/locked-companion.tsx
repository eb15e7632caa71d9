/*
 * Explains why the selected companion is locked and where it can be opened. The hook finds the
 * companion in the store and returns its lock, which decides whether a notice appears and then
 * picks the sentence.
 */
import type { Locked } from '../../../bridge/records/agents.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { InlineNotice } from './notice.tsx'
import { OpenBackups } from './open-backups.tsx'

/**
 * `Record` demands a sentence for each kind of lock: a new member of `Locked` won't compile until
 * it has one here.
 */
const WORDS: Record<Locked, string> = {
  copy: 'This is a restored copy, and it stays as it is until you open it. You find it in Settings → Backups, among the restored copies of the companion that it was made from.',
  unfinished:
    "The restore that makes this copy hasn't finished, so it can't be opened. If none is under way, restore the backup again, and delete this copy in its settings.",
  elsewhere:
    'This is a restored copy that was made on another computer, or whose restore never finished. Open it in Tallowmere on the computer where it was restored: once it has taken over and said something there, it is free here too. If that computer is gone, restore the backup again on this one.',
  'handed-over':
    'This companion rests: a restored copy has taken over from it, or was about to. To bring it back, roll the handover back in Settings → Backups.',
}

/** Why the selected companion is locked; undefined for one that isn't. */
export const useLocked = () => useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.locked)

/** Says of a locked companion where it is opened; nothing of any other. */
export function LockedCompanion() {
  const locked = useLocked()
  if (!locked) return null
  // For `elsewhere` the actions are `false`, which `InlineNotice` leaves out: the backups on this
  // computer can't open that copy.
  return <InlineNotice actions={locked !== 'elsewhere' && <OpenBackups />}>{WORDS[locked]}</InlineNotice>
}
