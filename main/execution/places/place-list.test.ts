/*
 * Checks which places a chat is offered and why some are refused, and which reported versions a
 * destination may have. Each case lays a few facts over one quiet default and compares the whole
 * menu as a single line of text, so order, marks and refusals are tested together.
 */
import { expect, test } from 'vitest'
import { executionPlaces, type PlaceFacts } from './place-list.ts'
import { destinationCapability } from './resolve-place.ts'

/**
 * The listener's device 'own' is also among the computers, so by default it must show up as
 * this-pc and not a second time as computer:own.
 */
const idle: PlaceFacts = {
  computers: [
    { deviceId: 'attic', name: 'Attic', status: 'offline' },
    { deviceId: 'desk', name: 'Desk', status: 'online' },
    { deviceId: 'own', name: 'Study', status: 'online' },
  ],
  listener: { deviceId: 'own', name: 'Study' },
  observedDeviceId: null,
  observedIsCloud: false,
  chosen: null,
  backendIsCloud: true,
  conversationIsNew: false,
  channelRefusal: null,
  ownerState: 'idle',
  ownerTakesMessages: true,
  heldHere: false,
}

/** Each place with the first words of its refusal; "*" marks the chosen one. */
const listed = (facts: Partial<PlaceFacts>) =>
  executionPlaces({ ...idle, ...facts })
    .map(({ id, selectedDestination, moveBlocked }) =>
      [id + (selectedDestination ? '*' : ''), ...(moveBlocked?.split(' ', 4) ?? [])].join(' '),
    )
    .join(' | ')

// Refusals are cut to four words. In the first case the star lands on this-pc because the chosen
// device is the listener's. In the second there is no listener, so the same device is listed as
// computer:own. In the last, the unknown owner wins over the bot's refusal, and a backend that
// isn't cloud leaves out 'app'.
test.each<[string, Partial<PlaceFacts>, string]>([
  [
    'nobody has',
    { chosen: { kind: 'computer', deviceId: 'own', name: 'Study' } },
    'app | this-pc* | cloud | computer:attic Attic is offline. Start | computer:desk',
  ],
  [
    'another computer runs',
    {
      ownerState: 'elsewhere',
      heldHere: true,
      observedDeviceId: 'desk',
      computers: idle.computers.slice(1),
      listener: null,
    },
    "follow This chat is still | app This conversation is running | this-pc This computer isn't registered | cloud | computer:desk This conversation is already | computer:own",
  ],
  [
    'another computer only holds',
    { ownerState: 'held', observedDeviceId: 'desk', computers: idle.computers.slice(1, 2) },
    'follow | app | this-pc | cloud | computer:desk This conversation is already',
  ],
  ['runs here', { ownerState: 'here', computers: [] }, 'app This conversation is already | this-pc | cloud'],
  [
    'has a bot',
    { channelRefusal: 'A bot.', computers: [], chosen: { kind: 'desktop' } },
    'app* | this-pc A bot. | cloud A bot.',
  ],
  [
    'nothing is known of',
    { ownerState: 'unknown', channelRefusal: 'A bot.', backendIsCloud: false, computers: [] },
    "this-pc Tallowmere couldn't verify whether | cloud Tallowmere couldn't verify whether",
  ],
])('the places of a chat that %s', (_, facts, expected) => {
  expect(listed(facts)).toBe(expected)
})

test('a conversation is moved only to a computer that is known to be new enough', () => {
  const refusal = (lettaCodeVersion: string) => destinationCapability({ metadata: { lettaCodeVersion } })
  // The minimum itself passes, surrounding spaces are trimmed, and a suffix after "-" or "+" is
  // ignored, so a release candidate counts like its release.
  expect(['0.34.10', ' 0.34.10-rc.1', '0.35.0', '1.0.0+x'].map(refusal)).toEqual([null, null, null, null])
  // 0.9.99 fails because parts are compared as numbers, 9 against 34. The last three don't have
  // the form of three numbers and get the same refusal.
  for (const version of ['0.34.9', '0.9.99', 'v0.35.0', '0.34', '0.34.10.1']) {
    expect(refusal(version)).toContain(`That computer runs Letta ${version}, which is older`)
  }
  // A blank version is treated as not reported, which has its own message.
  expect(refusal(' ')).toContain("doesn't report which version")
})
