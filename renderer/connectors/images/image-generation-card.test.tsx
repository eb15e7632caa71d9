/*
 * Renders the image card over a scripted bridge and checks what it offers and how it follows a
 * setup through to its end. Test code stands in for the main process: a start stays open until the
 * test answers or refuses it, and events are sent in whatever order a test needs. So events can
 * arrive before the session id does, and a cancel can land while a start is still unanswered. The
 * bridge's recorded calls show which sessions were cancelled and how often the status was read.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { AppEvent, ImageSetupState } from '../../../bridge/events.ts'
import type { ImageConnectStatus } from '../../../bridge/requests/images.ts'
import { after, failure, openScreen, press } from '../../ui/fixture/screen.tsx'
import { ImageGenerationCard } from './image-generation-card.tsx'

type Codex = Partial<ImageConnectStatus['codex']>

/**
 * The codex fields are spread last, so a case names only what differs from a supported program
 * that is neither installed nor signed in.
 */
const statusWith = (codex: Codex): ImageConnectStatus => ({
  codex: {
    supported: true,
    installed: false,
    source: null,
    version: null,
    signedIn: false,
    authMode: null,
    detail: '',
    busy: false,
    ...codex,
  },
  grok: { installed: true, signedIn: false },
})

const update = (sessionId: string, state: Partial<ImageSetupState>): AppEvent => ({
  type: 'imagesetup.update',
  sessionId,
  state: { step: 'install', phase: 'working', progress: null, url: null, code: null, message: '', ...state },
})

async function card(codex: Codex = {}) {
  // Each start replaces this promise, so `begins` and `isRefused` settle the latest start that
  // reached the bridge. Used before any start, they would settle this first one, which nobody
  // awaits.
  let answer = Promise.withResolvers<{ sessionId: string }>()
  const opened = await openScreen(<ImageGenerationCard engine="codex" onEngine={() => {}} />, {
    imageConnectStatus: () => statusWith(codex),
    startImageSetup: () => (answer = Promise.withResolvers()).promise,
    cancelImageSetup: () => {},
  })
  return {
    ...opened,
    tell: (...events: AppEvent[]) => after(() => events.forEach(opened.emit)),
    begins: (sessionId: string) => after(() => answer.resolve({ sessionId })),
    isRefused: () => after(() => answer.reject(new Error('Not here.'))),
  }
}

test.each<[Codex, RegExp, string[]]>([
  [{ supported: false }, /OpenAI doesn't publish its image app/, []],
  [{}, /^Not set up yet/, ['Set up image generation']],
  [
    { installed: true, signedIn: true, authMode: 'api-key' },
    /would be billed/,
    ['Connect ChatGPT', 'Sign in with a code instead'],
  ],
  [
    { installed: true, signedIn: true, authMode: 'chatgpt', source: 'user' },
    /Codex you installed/,
    ['Reconnect or change account'],
  ],
])('with %j the card offers the next step', async (codex, words, buttons) => {
  await card(codex)
  screen.getByText(words)
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual([
    ...buttons,
    'Advanced: do it yourself',
  ])
  // The engine is fixed to codex, so its option stays selected even while disabled. Being signed
  // in isn't enough: the api-key case must still read as not connected.
  const chosen = screen.getByRole<HTMLOptionElement>('option', { selected: true })
  const isConnected = codex.authMode === 'chatgpt'
  expect([chosen.textContent, chosen.disabled]).toEqual(
    isConnected ? ['ChatGPT', false] : ['ChatGPT (not connected)', true],
  )
})

test("a setup's events count also before its id is known, and those of others never", async () => {
  const { tell, begins, calls, isRefused, replies } = await card()
  await press('Set up image generation')
  // Both updates are kept while the id is unknown. Once '1' is known, the replay drops the 0.9 of
  // session '0' and applies 0.415, which rounds to 42.
  await tell(update('1', { progress: 0.415 }), update('0', { progress: 0.9 }))
  screen.getByText('Starting…')
  await begins('1')
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe('42')
  // The end of session '0' must leave the card alone. That of '1' carries no error text, so the
  // general sentence is shown.
  await tell(
    { type: 'imagesetup.finished', sessionId: '0', ok: true },
    { type: 'imagesetup.finished', sessionId: '1', ok: false },
  )
  expect(failure()).toBe("That didn't finish. Try again.")

  await press('Try again')
  // Swapped before the refusal because a refused start also reads the status again, and that read
  // is what brings up the button looked for at the end.
  replies.imageConnectStatus = () => statusWith({ installed: true })
  await isRefused()
  expect(failure()).toBe('Not here.')
  await press('Try a one-time code')
  // The whole session is over before its id is known. On replay the end clears the id, so the late
  // update no longer matches and can't bring the progress back.
  await tell({ type: 'imagesetup.finished', sessionId: '2', ok: true }, update('2', { message: 'Late' }))
  await begins('2')
  screen.getByRole('button', { name: 'Connect ChatGPT' })
  // A start without a mode passes undefined, which joins as 'install ' with a trailing space;
  // hence the trim.
  expect(calls('startImageSetup').map(what => what.join(' ').trim())).toEqual(['install', 'install', 'login device'])
  // One read on mount and one for each of the three endings: failed, refused and finished.
  expect(calls('imageConnectStatus')).toHaveLength(4)
})

test('a cancel wins over a start that is under way, and leaving the card cancels too', async () => {
  const { tell, begins, calls, unmount } = await card()
  await press('Set up image generation')
  await press('Cancel')
  // The id arrives after the cancel, so this answer is what triggers the cancelling of '1'. The
  // later update for '1' must not show a bar.
  await begins('1')
  await tell(update('1', { progress: 0.5 }))
  expect(screen.queryByRole('progressbar')).toBeNull()
  await press('Set up image generation')
  await begins('2')
  await after(unmount)
  expect(calls('cancelImageSetup')).toEqual([['1'], ['2']])
})

test('a start after a cancel waits for the one before it, whose session it would be given and lose', async () => {
  const { tell, begins, calls } = await card()
  await press('Set up image generation')
  await press('Cancel')
  await press('Set up image generation')
  // The second start is accepted by the card but not yet passed to the bridge. Answering '1'
  // cancels that session and lets the second call through, which `begins('2')` then answers.
  expect(calls('startImageSetup')).toHaveLength(1)
  await begins('1')
  await begins('2')
  await tell(update('2', { progress: 0.5 }))
  screen.getByRole('progressbar')
  expect(calls('cancelImageSetup')).toEqual([['1']])
})
