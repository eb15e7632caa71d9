import { type FormEvent, useId, useState } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'

interface RenameDialogProps {
  conversation: ConversationSummary
  onClose: () => void
}

export function RenameDialog({ conversation, onClose }: RenameDialogProps) {
  const rename = useAppStore(state => state.renameConversation)
  const [title, setTitle] = useState(conversation.title)
  const form = useId()

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!title.trim()) return
    void rename(conversation.id, title)
    onClose()
  }

  return (
    <Dialog
      open
      onClose={onClose}
      width="small"
      title="Rename chat"
      actions={
        <>
          <Button look="plain" onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={form} look="first" disabled={!title.trim()}>
            Rename
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={submit}>
        <Field
          label="Title"
          quietLabel
          data-autofocus
          onFocus={event => event.target.select()}
          value={title}
          onChange={event => setTitle(event.target.value)}
        />
      </form>
    </Dialog>
  )
}
