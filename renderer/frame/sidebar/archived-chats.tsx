/*
 * Lists a companion's archived chats in a dialog and restores them one at a time, with or without
 * opening them. The list is fetched when the dialog appears and again for another companion; after
 * that a restored chat is just taken out of it here. Failures of both the fetching and the
 * restoring are shown above the list.
 */
import { useEffect, useState } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { CardList } from '../../ui/layout/card.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { relativeTime } from '../../ui/relative-time.ts'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'

interface ArchivedChatsProps {
  agentId: string
  onClose: () => void
}

export function ArchivedChatsDialog({ agentId, onClose }: ArchivedChatsProps) {
  const bridge = useBridge()
  const store = useStoreApi()
  // Null until fetched, and still null after a failed fetch, when the error takes the place of the
  // loading sign. An empty list means that nothing is archived.
  const [chats, setChats] = useState<ConversationSummary[] | null>(null)
  // The id of the chat being restored. It marks that row as busy, and disables the buttons of all
  // rows.
  const [restoring, setRestoring] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)

  useEffect(() => {
    let current = true
    setChats(null)
    setError(null)
    bridge.listArchivedConversations(agentId).then(
      list => current && setChats(list),
      failure => current && setError(messageOf(failure)),
    )
    // An answer that comes after the companion changed or the dialog closed is dropped; otherwise
    // a slow one could put the former companion's chats in the new one's list.
    return () => {
      current = false
    }
  }, [bridge, agentId])

  async function restore(id: string, open: boolean) {
    const { backendEpoch } = store.getState()
    setError(null)
    setRestoring(id)
    try {
      await bridge.restoreConversation(id)
      setChats(list => list?.filter(chat => chat.id !== id) ?? null)
      // Meanwhile the person may have gone to another companion, whose chat this isn't.
      const now = store.getState()
      // The epoch from before the wait must still hold as well. If either differs, the chat is
      // restored but not opened, and the dialog stays.
      if (open && now.agentId === agentId && now.backendEpoch === backendEpoch) {
        now.openChat(id)
        onClose()
      }
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      setRestoring(null)
    }
  }

  return (
    <Dialog
      open
      onClose={onClose}
      title="Archived chats"
      description="Archived chats keep their messages. Restore one to bring it back to the list."
    >
      <Failure className="mb-3">{error}</Failure>
      {!chats && !error && <Loading />}
      {chats?.length === 0 && <EmptyList>Nothing archived yet.</EmptyList>}
      <CardList>
        {chats?.map(({ id, title, updatedAt }) => (
          <li key={id} className="flex items-center gap-2 px-4 py-2.5">
            <div className="min-w-0 flex-1">
              <div className="truncate">{title || 'Untitled chat'}</div>
              <div className="text-quiet text-sm">{relativeTime(updatedAt) || '—'}</div>
            </div>
            <Button small busy={restoring === id} disabled={restoring !== null} onClick={() => void restore(id, false)}>
              Restore
            </Button>
            <Button small disabled={restoring !== null} onClick={() => void restore(id, true)}>
              Restore & open
            </Button>
          </li>
        ))}
      </CardList>
    </Dialog>
  )
}
