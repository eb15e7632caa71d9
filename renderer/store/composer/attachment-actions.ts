/*
 * Adds files to the composer that is open and takes them out again. Reading takes time, so each
 * call notes a generation number that a change listener raises when the person leaves the
 * composer, and a read that ends under a newer number is dropped. While reads are under way,
 * attachmentReads counts them.
 */
import type { AttachmentActions } from '../actions.ts'
import type { AppState } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { MAX_ATTACHMENTS, readAttachments } from './attachment-files.ts'
import { composerKey } from './composer.ts'

/** Whether the person writes in another composer now, or for another connection. */
function leftComposer(now: AppState, before: AppState): boolean {
  // A new chat that opened took its composer along.
  const opened = !before.activeId && before.pendingFirstMessage && !now.pendingFirstMessage && now.activeId
  // Here the composer's key changes from the new chat to the opened one, but it is still the same
  // composer, so reads go on.
  if (opened && now.agentId === before.agentId) return false
  return now.backendEpoch !== before.backendEpoch || composerKey(now) !== composerKey(before)
}

export function attachmentActions({ set, onChange }: StoreTools): AttachmentActions {
  /** Rises when the files being read are wanted no longer. */
  let generation = 0
  onChange((now, before) => {
    if (!leftComposer(now, before)) return
    generation += 1
    // The reads now dropped never lower the count themselves, so it is set to zero for them here.
    if (now.attachmentReads > 0) set({ attachmentReads: 0 })
  })

  return {
    async addAttachments(files) {
      const begun = generation
      const wanted = () => generation === begun
      set(({ attachmentReads }) => ({ attachmentReads: attachmentReads + 1 }))
      const read = await readAttachments([...files])
      if (!wanted()) return
      set(state => {
        // The key is worked out when the files arrive, not when they were picked; that is how they
        // follow a new chat that has opened meanwhile.
        const key = composerKey(state)
        const held = state.attachments[key] ?? []
        const attachments = [...held, ...read.attachments]
        const problems = [...read.problems]
        // The limit covers what is already held: with 3 held and 10 read, the first 8 stay and the
        // notice says so.
        if (attachments.length > MAX_ATTACHMENTS) problems.push(`Up to ${MAX_ATTACHMENTS} attachments per message.`)
        return {
          attachmentReads: state.attachmentReads - 1,
          attachments: { ...state.attachments, [key]: attachments.slice(0, MAX_ATTACHMENTS) },
          ...(problems.length > 0 && { notice: problems.join(' ') }),
        }
      })
    },

    removeAttachment(index) {
      set(state => {
        const key = composerKey(state)
        // A position that doesn't exist removes nothing.
        const left = (state.attachments[key] ?? []).filter((_, position) => position !== index)
        return { attachments: { ...state.attachments, [key]: left } }
      })
    },
  }
}
