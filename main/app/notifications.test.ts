/*
 * Runs Notifier with a made-up context and a mock of Electron whose notifications land in
 * desktop.shown instead of on the screen. The helper notify makes a fresh Notifier, hands it one
 * event and returns the array of emitted events, which a later click still fills. So the tests
 * read desktop.shown for what the person is told, and call click on an entry to see what it opens.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { AppEvent } from '../../bridge/events.ts'
import { type EventOptions, Notifier } from './notifications.ts'

/**
 * Vitest moves vi.mock above the imports, so what its factory uses has to be hoisted as well.
 */
const desktop = vi.hoisted(() => ({ shown: [] as { title: string; body: string; click(): void }[] }))
vi.mock('electron', () => ({
  Notification: class {
    static isSupported = () => true
    #options: { title: string; body: string }
    #listeners: Record<string, () => void> = {}
    constructor(options: { title: string; body: string }) {
      this.#options = options
    }
    on(name: string, listener: () => void) {
      this.#listeners[name] = listener
    }
    show() {
      // The listener is looked up at the click, and is there by then: showNotification sets it
      // before it calls show.
      desktop.shown.push({ ...this.#options, click: () => this.#listeners.click!() })
    }
  },
}))
beforeEach(() => void (desktop.shown = []))

const finished = { type: 'turn.finished', conversationId: 'c' } as const
const asked = (toolName: string): AppEvent => ({
  type: 'approval.requested',
  conversationId: 'c',
  request: { requestId: 'r', toolCallId: 't', toolName, input: {}, suggestions: [] },
})

function notify(
  event: AppEvent,
  known: { name?: string; reply?: string; on?: boolean; focused?: boolean; icon?: string } = {},
  options?: EventOptions,
) {
  const emitted: AppEvent[] = []
  const notifier = new Notifier({
    enabled: () => known.on ?? true,
    focused: () => known.focused ?? false,
    // Calls back at once, so a click has emitted its event by the time it returns.
    showWindow: whenReady => whenReady(),
    emit: event => emitted.push(event),
    // Without a name there is no agent id either, which makes a chat whose companion isn't known.
    agentId: () => (known.name ? 'a' : null),
    agentName: () => known.name ?? null,
    lastReply: () => known.reply ?? null,
    icon: () => known.icon,
  })
  notifier.notifyFor(event, options)
  return emitted
}

// The first reply loses its marks, which leaves " Hello,\n you", and then its extra white space.
// 140 units are shown whole, while 200 are cut to 140 and an ellipsis. The emoji takes units 140
// and 141, so it is left out and 139 remain.
test.each<[string, AppEvent, Parameters<typeof notify>[1], string, string]>([
  ['a reply', finished, { name: 'Ada', reply: '# **Hello**,\n> `you`' }, 'Ada replied', 'Hello, you'],
  ['an unknown reply', finished, {}, 'Your agent replied', 'Open Tallowmere to read it.'],
  ['a reply of 140', finished, { reply: 'x'.repeat(140) }, 'Your agent replied', 'x'.repeat(140)],
  ['a longer one', finished, { reply: 'x'.repeat(200) }, 'Your agent replied', `${'x'.repeat(140)}…`],
  ['one cut at an emoji', finished, { reply: `${'x'.repeat(139)}😀 and` }, 'Your agent replied', `${'x'.repeat(139)}…`],
  ['a question', asked('AskUserQuestion'), { name: 'Ada' }, 'Ada has a question for you', 'Open Tallowmere to answer.'],
  ['an approval', asked('Bash'), { name: 'Ada' }, 'Ada needs your approval', 'Open Tallowmere to answer.'],
])('%s is told', (_, event, known, title, body) => {
  notify(event, known)
  expect(desktop.shown).toMatchObject([{ title, body }])
})

test("a companion's picture comes along where Electron can read it", () => {
  // The ending of the path decides. With a WebP picture the notification is still shown, but
  // without an icon.
  for (const icon of ['wren.png', 'wren.webp']) notify(finished, { icon })
  expect(desktop.shown).toMatchObject([{ icon: 'wren.png' }, { icon: undefined }])
})

test('nothing is told of a failure, of a reply that was stopped, or to who looks or wants none', () => {
  // Each of these calls trips a different condition in notifyFor, and nothing else in it would
  // hold the notification back.
  notify({ ...finished, error: 'It broke.' })
  notify(finished, {}, { quiet: true })
  notify(finished, { on: false })
  notify(finished, { focused: true })
  notify({ type: 'turn.started', conversationId: 'c' })
  expect(desktop.shown).toEqual([])
})

test('a click opens the chat, when its companion is known', () => {
  const known = notify(finished, { name: 'Ada' })
  const unknown = notify(finished)
  for (const { click } of desktop.shown) click()
  expect(known).toEqual([{ type: 'open.chat', conversationId: 'c', agentId: 'a' }])
  // Where agentId gives null, the click still shows the window but emits no event.
  expect(unknown).toEqual([])
})
