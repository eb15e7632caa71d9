/*
 * Edits a chat's title in a dialog and keeps the unfinished text under a key made of the chat and
 * its agent. Typing writes both the field and the kept text. Cancelling or a successful rename
 * empties the kept text, while giving way closes the dialog and leaves it for the next opening.
 */
import { type FormEvent, useId, useState } from 'react'
import { type ConversationSummary, MAX_TITLE } from '../../../bridge/records/chat.ts'
import { draftKey } from '../../store/kept-drafts.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { useKeptText } from '../../ui/use-kept-form.ts'
import { useWork } from '../../ui/use-work.ts'

interface RenameDialogProps {
  conversation: ConversationSummary
  onClose: () => void
}

export function RenameDialog({ conversation, onClose }: RenameDialogProps) {
  const rename = useAppStore(state => state.renameConversation)
  const kept = useKeptText(draftKey(`title ${conversation.id}`, conversation.agentId))
  // An empty kept text falls back to the present title, so a field that was cleared comes back
  // filled.
  const [title, setTitle] = useState(kept.text || conversation.title)
  const form = useId()
  const { busy, error, run } = useWork()
  // Either false or the message itself, so it serves as condition and as text. A title of exactly
  // `MAX_TITLE` still passes.
  const tooLong =
    title.length > MAX_TITLE && `A title can have ${MAX_TITLE} characters, and this one has ${title.length}.`

  function change(title: string) {
    setTitle(title)
    kept.write(title)
  }
  function close() {
    kept.write('')
    onClose()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    // The Rename button is not disabled for a title that is too long, so this is what stops it;
    // the field shows why.
    if (!title.trim() || tooLong || busy) return
    void run(async () => {
      await rename(conversation.id, title)
      // Reached only once the rename has succeeded; after a failure the dialog and the kept text
      // both stay.
      close()
    })
  }

  return (
    <Dialog
      open
      onClose={close}
      onGivingWay={onClose}
      width="small"
      title="Rename chat"
      actions={
        <>
          <Button look="plain" onClick={close}>
            Cancel
          </Button>
          <Button type="submit" form={form} look="first" disabled={!title.trim() || busy}>
            Rename
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={submit}>
        <Field
          label="Title"
          quietLabel
          error={tooLong || error}
          data-autofocus
          onFocus={event => event.target.select()}
          value={title}
          onChange={event => change(event.target.value)}
        />
      </form>
    </Dialog>
  )
}
