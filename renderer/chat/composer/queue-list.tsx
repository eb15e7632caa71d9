/*
 * Lists the messages that wait in the composer's chat, under a status line and, in some states, a
 * button that sends them at once. QueueList reads the chat and connection state from the app
 * store, narrows the queue to the current agent and draws nothing if that leaves it empty. Each
 * message left goes to a QueuedRow, which takes the removal action from the store itself. Both
 * actions pass through thenWrite on their way to a button.
 */
import { withNamedGifs } from '../../../bridge/chat/message-markup.ts'
import { queueStatusLabel } from '../../execution/queue-status.ts'
import { parseAskUserQuestionNotif } from '../../store/sending/question-answers.ts'
import { hasUnconfirmed, isReady, isRecovering, waitsOnExecution } from '../../store/sending/queue-holds.ts'
import type { QueuedMessage } from '../../store/state.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { CloseIcon } from '../../ui/icons.tsx'
import { announceWords } from '../../ui/keyboard/announce.ts'
import { thenWrite } from './composer-focus.ts'
import { composerChat } from './composer-state.ts'

/** The messages that wait, and why. */
export function QueueList() {
  const chat = useAppStore(composerChat)
  const connected = useAppStore(isReady)
  const recovering = useAppStore(isRecovering)
  const agentId = useAppStore(state => state.agentId)
  const sendNow = useAppStore(state => state.sendQueueNow)
  // A message without an agentId shows for whichever agent is current. With agentId 'a', a queue
  // of [none, 'a', 'b'] leaves two rows.
  const queue = chat.queue.filter(message => !message.agentId || message.agentId === agentId)
  if (queue.length === 0) return null
  // Each of these alone rules out "Send now", even if the queue is paused.
  const released = chat.running || chat.stopRequested || !connected
  // Only the first message's refusal counts as a hold; one further down shows in its row but
  // doesn't bring up the button.
  const isHeld = chat.queuePauseReason !== null || queue[0]?.refusal !== undefined
  // hasUnconfirmed gets the narrowed queue, so another agent's message can't withhold the button
  // here; waitsOnExecution looks at the chat as it is.
  const offersSending = isHeld && !released && !waitsOnExecution(chat) && !hasUnconfirmed({ ...chat, queue })
  return (
    <section
      aria-label="Queued messages"
      className="flex max-h-[25vh] min-h-9 flex-col overflow-y-auto rounded-box border border-line bg-panel text-sm"
    >
      <header className="sticky top-0 flex min-h-9 items-center gap-2 bg-panel py-1 pr-1.5 pl-3">
        <p role="status" ref={announceWords} className="min-w-0 flex-1 text-quiet">
          {queueStatusLabel(chat, connected, recovering)}
        </p>
        {offersSending && (
          <Button small onClick={thenWrite(sendNow)}>
            Send now
          </Button>
        )}
      </header>
      <ul className="flex flex-col gap-1 px-1.5 pb-1.5">
        {queue.map(message => (
          <QueuedRow key={message.id} message={message} />
        ))}
      </ul>
    </section>
  )
}

function QueuedRow({ message }: { message: QueuedMessage }) {
  const remove = useAppStore(state => state.removeQueued)
  const { id, text, attachments, deliveryUnconfirmed, refusal } = message
  // One parsed entry is enough for the row to show a fixed phrase in place of the message text.
  const isAnswer = parseAskUserQuestionNotif(text).length > 0
  return (
    <li className="flex items-center gap-2 rounded-control border border-line-strong border-dashed bg-card py-0.5 pr-0.5 pl-2.5">
      <div className="min-w-0 flex-1">
        <p className="truncate">
          {isAnswer
            ? "Your answer to the agent's questions"
            : withNamedGifs(text) || attachments.map(({ name }) => name).join(', ')}
        </p>
        {refusal && <p className="pb-1 text-quiet leading-normal">{refusal}</p>}
        {deliveryUnconfirmed && (
          <p className="py-1 text-warn leading-normal">
            Delivery unconfirmed — never resent here. Check the destination before dismissing this record; dismissal
            does not cancel delivery.
          </p>
        )}
      </div>
      {text && attachments.length > 0 && <span className="shrink-0 text-quiet">+{attachments.length}</span>}
      <IconButton
        small
        label={deliveryUnconfirmed ? 'Dismiss unconfirmed delivery record' : 'Remove from queue'}
        tooltip={deliveryUnconfirmed ? 'Dismiss record, not delivery' : undefined}
        onClick={thenWrite(() => remove(id))}
      >
        <CloseIcon size={14} />
      </IconButton>
    </li>
  )
}
