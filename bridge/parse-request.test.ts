/*
 * Runs arguments through parseRequestArgs against the real request table, with nothing mocked.
 * Three tables of cases cover refusals with their exact message, refusals whose reason is left
 * open, and accepted calls with the values that come out. Many cases spread a small valid record
 * and spoil part of it, so the refusal comes from what was changed. The last test compares the
 * table's names with those in the family files and tries isRequestName.
 */
import { expect, test } from 'vitest'
import { isRequestName, parseRequestArgs } from './parse-request.ts'
import { type RequestName, requestSchemas } from './requests/index.ts'

const message = { agentId: 'a', conversationId: null, text: 'Hello', otid: 'o', cwd: '' }
/**
 * A case below puts '-' into the data, which the standard base64 alphabet lacks, and is refused.
 */
const image = { kind: 'image', name: 'n', mediaType: 'image/png', data: 'QUJD' }
const pdf = { kind: 'pdf', name: 'n', data: 'QUJD' }
/**
 * The cron has nine characters, the least that is accepted. ' * * * * ' has nine as well, but is
 * measured after trimming, when seven are left.
 */
const schedule = { agentId: 'a', name: 'n', cron: '0 9 * * 1', recurring: true, prompt: 'p' }
/**
 * Accepted as it stands, without the optional keys. '23:59' is the last minute of a day; '24:00'
 * and '9:00' are refused below.
 */
const policy = {
  enabled: true,
  autoActivate: false,
  proactive: false,
  timezone: 'UTC',
  quietStart: '22:00',
  quietEnd: '23:59',
  dailyLimit: 1,
  topicExclusions: [],
}
/**
 * Its times show forms that pass: an offset without seconds, a fraction with Z, whole seconds with
 * Z. One without a zone is refused below. 10:00+01:00 is 09:00Z, the same instant as sourceAt.
 */
const followup = {
  summary: 's',
  action: 'a',
  eventAt: null,
  notBefore: '2026-03-01T10:00+01:00',
  expiresAt: '2026-03-02T10:00:00.5Z',
  timezone: 'UTC',
  sourceMessageId: 'm',
  sourceAt: '2026-03-01T09:00:00Z',
}
/**
 * In milliseconds: days(90) is 7,776,000,000, the longest calendar window that passes, and one
 * more is refused.
 */
const days = (count: number) => count * 86_400_000

const parse = (name: RequestName, args: unknown[]) => parseRequestArgs(name, args) as unknown[]

// Several cases break two rules to fix which one speaks. Six ids with an empty last one report the
// empty id, not the length of the list; six with a repeated '5' report the length, not the
// repetition. 'x/' 101 times is 202 characters, and its length is told before its slashes.
test.each<[RequestName, unknown[], string]>([
  // Messages of the rules' own
  ['sendMessage', [{ ...message, text: ' \n' }], 'Message is empty.'],
  ['sendMessage', [{ ...message, attachments: [{ ...image, data: 'QU-D' }] }], 'Not base64.'],
  ['readMemoryFile', ['a', '/notes.md'], 'Memory paths must be relative.'],
  ['readMemoryFile', ['a', 'c:\\notes.md'], 'Memory paths must be relative.'],
  ['readMemoryFile', ['a', 'x\\..\\y.md'], "Memory paths cannot contain '..'."],
  ['readModSource', [{ scope: 'machine', agentId: null, name: 'a/b.js' }], 'A mod file name cannot contain a path.'],
  ['readModSource', [{ scope: 'machine', agentId: null, name: '..' }], 'Not a file name.'],
  ['readModSource', [{ scope: 'machine', agentId: null, name: '.a.js' }], 'Hidden files are not mods.'],
  ['readModSource', [{ scope: 'machine', agentId: null, name: 'a.JS' }], 'Mods are .js, .mjs, .ts or .tsx files.'],
  ['runChatCommand', ['c', 'Hello', ''], 'Not a command name.'],
  ['setLookImage', ['me', 'avatar', 'data:image/gif;base64,QUJD'], 'Not a picture.'],
  ['addSchedule', [{ ...schedule, cron: '0 9 * * 1 2' }], 'Five cron fields expected.'],
  ['listConversationPreviews', ['a', ['b', ' b ']], 'Conversation ids must be unique.'],
  ['loadHistory', ['c', 50, { before: 'm', around: 'n' }], 'Choose one history cursor.'],
  ['listDirectory', ['/home', 'a/../b'], 'No ..'],
  ['getPresenceCalendar', ['a', 0, days(90) + 1], 'Choose a future window no longer than 90 days.'],
  ['getPresenceCalendar', ['a', 5, 5], 'Choose a future window no longer than 90 days.'],
  ['startProviderSignIn', [' openai'], 'Unknown provider.'],
  ['answerProviderSignIn', ['s', 'one\ntwo'], 'One line only.'],

  // The first broken rule speaks: fields in their order, then keys that nobody knows, then the whole
  ['sendMessage', [{ ...message, text: '', more: 1 }], 'Unrecognized key: "more".'],
  ['sendMessage', [{ more: 1, ...message, otid: 7, cwd: 8 }], 'Invalid input: expected string, received number.'],
  ['updateSettings', [{ modsOff: true }], 'Unrecognized key: "modsOff".'],
  [
    'updateSettings',
    [{ modsOff: true, computerName: 'x'.repeat(81) }],
    'Too big: expected string to have <=80 characters.',
  ],
  [
    'listConversationPreviews',
    ['a', ['1', '2', '3', '4', '5', '']],
    'Too small: expected string to have >=1 characters.',
  ],
  ['listConversationPreviews', ['a', ['1', '2', '3', '4', '5', '5']], 'Too big: expected array to have <=5 items.'],
  ['listConversationPreviews', ['a', []], 'Too small: expected array to have >=1 items.'],
  ['sendMessage', [{ ...message, attachments: Array(9).fill(image) }], 'Too big: expected array to have <=8 items.'],
  [
    'readModSource',
    [{ scope: 'agent', agentId: 'a', name: 'x/'.repeat(101) }],
    'Too big: expected string to have <=200 characters.',
  ],
  ['addSchedule', [{ ...schedule, cron: ' * * * * ' }], 'Too small: expected string to have >=9 characters.'],
  ['getAgent', [' '], 'Too small: expected string to have >=1 characters.'],

  // Slots
  ['getSettings', [undefined], 'Too many arguments: expected at most 0.'],
  ['renameConversation', [7], 'Invalid input: expected string, received number.'],
  ['renameConversation', ['c'], 'Invalid input: expected string, received undefined.'],
  ['backUpNow', ['a', undefined], 'Invalid input.'],
  ['listModels', [true, true], 'Invalid input.'],
])('%s says why it refuses (%#)', (name, args, issue) => {
  // An Error as the expectation compares the whole message, where a string would match any part of
  // it.
  expect(() => parse(name, args)).toThrow(new Error(`Invalid ${name} request: ${issue}`))
})

// Here the reason is left open, and only the request's name in the message counts. The patch with
// sourceAt is refused because a follow-up's source can't be changed afterwards.
test.each<[RequestName, unknown[]]>([
  ['restoreCompanionPrompt', ['a', 'x', 'y', false]],
  ['getChatPreferences', ['__proto__', 'r']],
  ['setDiscordPlaceMode', ['b', 'server', 's', 'strict', 'a']],
  ['useGptReset', [{ providerName: 'p', resetId: 'r', token: 'A'.repeat(32), confirm: 'use-one-reset' }]],
  ['sendMessage', [{ ...message, attachments: [{ ...pdf, data: '' }] }]],
  ['sendMessage', [{ ...message, attachments: [{ ...pdf, data: 'Q'.repeat(28_000_001) }] }]],
  ['saveFollowupPolicy', ['a', 'c', { ...policy, quietStart: '24:00' }]],
  ['saveFollowupPolicy', ['a', 'c', { ...policy, quietStart: '9:00' }]],
  ['createFollowup', ['a', 'c', { ...followup, expiresAt: '2026-03-02T10:00:00' }]],
  ['updateFollowup', ['a', 'c', 'f', 1, { sourceAt: followup.sourceAt }]],
  ['fetchGif', ['https:///x.gif']],
  ['updateSettings', [[]]],
  ['setModsOff', ['true']],
  ['loadHistory', ['c', 1.5]],
])('%s refuses (%#)', (name, args) => {
  expect(() => parse(name, args)).toThrow(`Invalid ${name} request: `)
})

// A third element stands where trimming changes the values. Trimming also takes the no-break space
// and the byte order mark: 202 characters arrive at getAgent and 200 are left. Blank text passes
// beside an attachment and comes out empty.
test.each<[RequestName, unknown[], unknown[]?]>([
  ['sendMessage', [{ ...message, text: '  ', attachments: [image] }], [{ ...message, text: '', attachments: [image] }]],
  ['sendMessage', [{ ...message, attachments: Array(8).fill({ ...pdf, data: 'Q'.repeat(28_000_000) }) }]],
  ['getAgent', [`\u00a0${'x'.repeat(200)}\ufeff`], ['x'.repeat(200)]],
  ['addSchedule', [{ ...schedule, cron: ' 0 9 * * 1 ' }], [schedule]],
  ['updateSchedule', ['s', {}]],
  ['updateSettings', [{}]],
  ['readMemoryFile', ['a', 'c:notes..md']],
  ['saveFollowupPolicy', ['a', 'c', policy]],
  ['createFollowup', ['a', 'c', followup]],
  ['getPresenceCalendar', ['a', 0, days(90)]],
  // As many slots as arrived
  ['loadHistory', ['c', 50]],
  ['loadHistory', ['c', 50, undefined]],
  ['writeMemoryFile', ['a', 'n.md', 'text']],
  ['writeMemoryFile', ['a', 'n.md', 'text', null]],
  ['changeFollowup', ['a', 'c', 'f', 1, 'adopt', undefined]],
  ['listModels', []],
  ['listModels', [undefined]],
  ['listModels', [true]],
  ['backUpNow', ['a']],
  ['backUpNow', ['a', false]],
])('%s takes (%#)', (name, args, values = args) => {
  // Without a third element the arguments must come out as they went in. The strict comparison
  // also tells an absent key from one that is undefined.
  expect(parse(name, args)).toStrictEqual(values)
})

test('each request stands in one family, and nothing else is a request', () => {
  // The pattern leaves out index.ts, which would otherwise be read as a family file, and eager
  // gives the modules themselves instead of functions that load them.
  const files = import.meta.glob<Record<string, object>>('./requests/!(index).ts', { eager: true })
  const families = Object.values(files).flatMap(file =>
    Object.entries(file).flatMap(([name, family]) => (name.endsWith('Requests') ? [family] : [])),
  )
  // Names aren't made unique first, so a request that stands in two families makes the left list
  // longer and fails, as does one missing from the table.
  expect(families.flatMap(family => Object.keys(family)).sort()).toEqual(Object.keys(requestSchemas).sort())
  // 'toString' and '__proto__' are reachable on a plain object by inheritance; they are refused
  // because only own keys count.
  expect(['getSettings', 'toString', '__proto__', 7, undefined].filter(isRequestName)).toEqual(['getSettings'])
})
