/*
 * Puts together the place for writing: notices about what holds messages back, the queue, and a
 * box with attachments, field and toolbar. The box takes dropped files and hands them to the
 * store, from where the tray shows them. The notices read the state of the chat and the connection
 * themselves, so the box need not know why something waits.
 */
import { type DragEvent, useState } from 'react'
import { executionDestinationNotice, executionHoldNotice } from '../../execution/hold-notices.ts'
import { isReady, isRecovering } from '../../store/sending/queue-holds.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { AttachmentTray } from './attachment-tray.tsx'
import { READABLE } from './composer-look.ts'
import { isReplying } from './composer-state.ts'
import { ComposerToolbar } from './composer-toolbar.tsx'
import { MessageField } from './message-field.tsx'
import { QueueList } from './queue-list.tsx'

/** Where the person writes to the companion of the open chat. What is typed redraws the field alone. */
export function Composer({ disabled }: { disabled: boolean }) {
  const addAttachments = useAppStore(state => state.addAttachments)
  // Set again by each dragover and cleared by a drop or by leaving the box. Moving onto a child
  // also fires dragleave, which is ignored as long as the pointer's new target lies within the
  // box.
  const [dropping, setDropping] = useState(false)

  function onDragOver(event: DragEvent) {
    // Dragged text is left to the browser, so it can still be dropped into the field.
    if (!event.dataTransfer.types.includes('Files')) return
    // Without this the browser would not allow a drop here. It is done for a disabled composer
    // too, which then shows that nothing can be dropped.
    event.preventDefault()
    event.dataTransfer.dropEffect = disabled ? 'none' : 'copy'
    setDropping(!disabled)
  }
  function onDrop(event: DragEvent) {
    // Comes before the check for files, since no dragleave follows a drop and the highlight would
    // stay.
    setDropping(false)
    const { files } = event.dataTransfer
    if (files.length === 0) return
    // Keeps the browser from opening the file in place of the app, even when the composer is
    // disabled and the files are not taken.
    event.preventDefault()
    if (!disabled) void addAttachments([...files])
  }

  return (
    <>
      <Holds writable={!disabled} />
      <QueueList />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: files are dropped here; the keyboard has the Add menu */}
      <div
        data-tour="composer"
        onDragOver={onDragOver}
        onDragLeave={event => event.currentTarget.contains(event.relatedTarget as Node | null) || setDropping(false)}
        onDrop={onDrop}
        className={`relative shrink-0 rounded-sheet border bg-card shadow-lifted transition-colors focus-within:border-accent ${dropping ? 'border-accent bg-chosen' : 'border-line-strong'}`}
      >
        <AttachmentTray />
        <MessageField disabled={disabled} />
        <ComposerToolbar disabled={disabled} />
      </div>
    </>
  )
}

/** Why messages wait, when it is for more than the reply that is being written. */
function Holds({ writable }: { writable: boolean }) {
  // Undefined while no chat is open or the chat has no record yet, and the two notices are asked
  // with that value as well.
  const execution = useAppStore(({ chats, activeId }) => (activeId ? chats[activeId]?.execution : undefined))
  const replying = useAppStore(isReplying)
  // Covers more than a lost connection: a companion being recovered may be the cause, and the text
  // below tells the two apart. It is shown only where something can be written, as its words are
  // about drafts and queued messages.
  const offline = useAppStore(state => !isReady(state))
  const recovering = useAppStore(isRecovering)
  const destination = executionDestinationNotice(execution, replying)
  const hold = executionHoldNotice(execution)
  return (
    <>
      {destination && <StatusText>{destination}</StatusText>}
      {hold && (
        <InlineNotice kind="warning" className="text-sm">
          {hold}
        </InlineNotice>
      )}
      {offline && writable && (
        <StatusText>
          {recovering
            ? 'A companion is being restored or handed over. What you write meanwhile is sent afterwards.'
            : 'Offline — drafts stay here. New messages can be queued on hold; nothing sends until you reconnect and choose Send now.'}
        </StatusText>
      )}
    </>
  )
}

const StatusText = ({ children }: { children: string | string[] }) => (
  <p role="status" className={`text-quiet text-sm leading-normal ${READABLE}`}>
    {children}
  </p>
)
