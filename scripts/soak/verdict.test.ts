/*
 * Checks the judge itself: whether checksOf notices each kind of trouble, and whether
 * searchForSecrets finds a secret in different encodings. The first test starts from findings in
 * which everything is well, spoils them in one place and expects exactly the named check to fail.
 * An empty name means that the change must be tolerated. The second test writes a token to a
 * temporary hidden folder and expects it to be the only find.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { searchForSecrets } from './aftermath.ts'
import { KINDS, type Kind } from './ledger.ts'
import { checksOf, type Findings } from './verdict.ts'

/**
 * These names must match the ones checksOf asks for letter by letter. A name that is missing here
 * reads as 0 there, and the check that needs it would fail in the sound findings too.
 */
const COUNTED = [
  ...['application', 'runtime', 'gateway'].map(victim => `kills of the ${victim}`),
  ...['full disks', 'messages queued', 'tool calls allowed', 'settings read again'],
  ...['backups begun', 'backups done', 'backups that waited for a reply', 'processes watched'],
  ...['copies that took over', 'companions that have their place back', 'copies that stayed', 'accounts met again'],
]

/** One of everything, and all is well. */
const sound = (): Findings => ({
  entries: KINDS.map(kind => ({ kind, mark: `${kind}-1`, at: 1, confirmedAt: 2, agentId: 'wren' })),
  counts: new Map(COUNTED.map(what => [what, 1])),
  faults: [],
  diskRefusal: null,
  inChats: KINDS.slice(0, 6).map(kind => `${kind}-1`),
  inMemory: ['memory-1', 'import-1'],
  sentByBots: ['re-telegram-1'],
  notified: ['reminder-1'],
  minutes: ['12:00'],
  backups: [
    { agentId: 'wren', began: 3, bringsChatsBack: true },
    { agentId: 'wren', began: 5, bringsChatsBack: false },
  ],
  restored: new Map([['wren', ['window-1', 'memory-1']]]),
  search: { secrets: 1, files: 1, found: [] },
})

/**
 * The mark ends in -2, so it never collides with the -1 marks of the sound findings.
 */
const unconfirmed = (kind: Kind) => ({ kind, mark: `${kind}-2`, at: 1 })
/**
 * Confirmed at 4, between the sound backups begun at 3 and 5. The first is too early to hold it,
 * and the second doesn't bring chats back. So a window message is owed by neither backup, whereas
 * a memory file is owed by the second.
 */
const betweenBackups = (kind: Kind) => ({ ...unconfirmed(kind), confirmedAt: 4, agentId: 'wren' })

// Each function changes the findings in place, and its return value is ignored; `&&` merely joins
// two pushes, as `push` gives a length above 0. The `splice` and `pop` cases lean on the order of
// KINDS: the first must be the window and the sixth the check-in. Where an entry is added together
// with its mark in `inChats` or `inMemory`, this keeps the other checks content, so that only the
// one under test can fail.
test.each<[string, (findings: Findings) => unknown]>([
  ['', () => {}],
  ['', ({ entries }) => entries.push({ ...unconfirmed('window'), excuse: 'killed' }, unconfirmed('discord'))],
  ['kills', ({ counts }) => counts.delete('kills of the gateway')],
  ['full disk', ({ counts }) => counts.delete('full disks')],
  ['messages from the window', ({ inChats }) => inChats.push('window-1')],
  ['messages from the window', ({ inChats }) => inChats.splice(0, 1, 'window-2')],
  ['of them never confirmed', ({ entries }) => entries.push(unconfirmed('window'))],
  ['messages in from telegram', ({ inChats }) => inChats.push('telegram-1')],
  ['messages in from discord', all => all.entries.push(unconfirmed('discord')) && all.sentByBots.push('re-discord-2')],
  ['messages out through the bots', ({ sentByBots }) => sentByBots.push('re-telegram-1')],
  ['reminders on the desktop', ({ notified }) => notified.push('reminder-1')],
  ['reminders to companions', ({ inChats }) => inChats.push('reminder-1')],
  ['prompts scheduled once', ({ inChats }) => inChats.push('schedule-1')],
  ['prompts scheduled every minute', ({ minutes }) => minutes.push('12:00')],
  ['check-ins', ({ inChats }) => inChats.push('checkin-1')],
  ['check-ins', ({ inChats }) => inChats.pop()],
  ['memory files', ({ inMemory }) => inMemory.shift()],
  ['imported conversations', ({ inMemory }) => inMemory.pop()],
  ['backups', ({ restored }) => restored.set('wren', ['memory-1'])],
  ['', ({ entries, inChats }) => entries.push(betweenBackups('window')) && inChats.push('window-2')],
  ['backups', ({ entries, inMemory }) => entries.push(betweenBackups('memory')) && inMemory.push('memory-2')],
  ['secrets', ({ search }) => search.found.push('A key in a file')],
  ['seen on the spot', ({ faults }) => faults.push('Left running: git')],
])('what fails is "%s" (case %#)', (failing, spoil) => {
  // Made anew for each case, since `spoil` alters it.
  const findings = sound()
  spoil(findings)
  const failed = checksOf(findings).filter(({ faults }) => faults.length > 0)
  // Names of several failed checks would be joined by commas, so an additional failure breaks the
  // case as surely as an absent one.
  expect(failed.map(({ what }) => what).join()).toBe(failing)
})

test.each(['utf8', 'utf16le', 'base64'] as const)('a secret is found in a hidden folder, as %s', form => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const token = '5000000:a-long-and-secret-token'
  const path = join(folder, '.hidden', 'file')
  mkdirSync(join(folder, '.hidden'))
  // The plain forms put the token in quotes, in the given encoding; the base64 form stands behind
  // a short prefix, so the file isn't base64 as a whole.
  writeFileSync(path, form === 'base64' ? `raw:${btoa(token)}` : Buffer.from(`"${token}"`, form))
  // Comparing the whole list also shows that the second secret, which is in no file, isn't
  // reported.
  expect(searchForSecrets(folder, { token, other: 'stands-nowhere-at-all' }).found).toEqual([`token in ${path}`])
})
