import { Notification, type NotificationConstructorOptions } from 'electron'
import type { AppEvent } from '../../bridge/events.ts'
import { cutText } from '../../ground/cut-text.ts'

/** What notifications need to know; about a chat only what is known at that moment. */
interface NotificationContext {
  enabled(): boolean
  /** Whether the person is looking at the window. */
  focused(): boolean
  showWindow(whenReady: () => void): void
  emit(event: AppEvent): void
  agentId(conversationId: string): string | null
  agentName(conversationId: string): string | null
  lastReply(conversationId: string): string | null
  /** The path of the companion's picture. */
  icon(conversationId: string): string | undefined
}

export interface EventOptions {
  /** A reply that the person stopped, or that a disconnect ended: nobody needs to hear that it's there. */
  quiet?: boolean
}

const LONGEST_TEXT = 140

/** Tells the person of replies and questions that arrive while they look elsewhere. */
export class Notifier {
  readonly #context: NotificationContext

  constructor(context: NotificationContext) {
    this.#context = context
  }

  notifyFor(event: AppEvent, { quiet = false }: EventOptions = {}): void {
    const { enabled, focused, agentName, lastReply } = this.#context
    if (event.type !== 'turn.finished' && event.type !== 'approval.requested') return
    if (quiet || !enabled() || focused()) return
    const name = agentName(event.conversationId) || 'Your agent'
    if (event.type === 'approval.requested') {
      const question = event.request.toolName === 'AskUserQuestion'
      const title = question ? `${name} has a question for you` : `${name} needs your approval`
      this.#show(event.conversationId, title, 'Open Tallowmere to answer.')
    } else if (!event.error) {
      const text = plain(lastReply(event.conversationId) ?? '')
      this.#show(event.conversationId, `${name} replied`, text || 'Open Tallowmere to read it.')
    }
  }

  #show(conversationId: string, title: string, text: string): void {
    const { showWindow, agentId, emit } = this.#context
    const picture = this.#context.icon(conversationId)
    // Electron reads PNG and JPEG alone, and may refuse the whole notification for another picture.
    const icon = picture?.endsWith('.webp') ? undefined : picture
    showNotification({ title, body: shortened(text), icon }, () =>
      showWindow(() => {
        const companion = agentId(conversationId)
        if (companion) emit({ type: 'open.chat', conversationId, agentId: companion })
      }),
    )
  }
}

/** Without a hold on them, notifications lose their click. */
const shown = new Set<Notification>()

export function showNotification(options: NotificationConstructorOptions, onClick = () => {}): void {
  if (!Notification.isSupported()) return
  const notification = new Notification({ silent: false, ...options })
  notification.on('click', () => {
    shown.delete(notification)
    onClick()
  })
  notification.on('close', () => shown.delete(notification))
  shown.add(notification)
  notification.show()
}

const plain = (reply: string) =>
  reply
    .replace(/[*_`#>]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/** Cut between characters: one that takes two units is left out whole. */
const shortened = (text: string) => (text.length > LONGEST_TEXT ? `${cutText(text, LONGEST_TEXT)}…` : text)
