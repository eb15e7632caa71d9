// Backups of a companion of this computer, from files that the running runtime wrote.

import { execFileSync } from 'node:child_process'
import { Decipheriv } from 'node:crypto'
import {
  appendFileSync,
  existsSync,
  globSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { TestServer } from '../../../platform/letta-runtime/server.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { sent } from '../../chat/road.fixture.ts'
import { stopTurn } from '../../chat/turn/stop-turn.ts'
import { Commands } from '../../commands/commands.ts'
import { NOT_COMPARED, snapshotDataFingerprint } from '../../recovery/copies/data-fingerprint.ts'
import { backupsFixture } from '../fixture/backups.ts'
import { AGENT, DAY, flipByte, type opened, plantSnapshot, writeFile } from '../fixture/store.ts'
import { conversationPrefix, fileBytes } from '../native/native-archive.ts'
import { readStoredArchive } from '../native/stored-archive.ts'
import { BackupStore } from '../store/backup-store.ts'
import { canonicalSnapshotView } from '../store/portable-view.ts'

// Far above Vitest's usual limit, since these tests start and stop real processes and wait for
// them.
vi.setConfig({ testTimeout: 90_000 })

/**
 * Sent as an attachment and later looked for, as this very text, in the files of the runtime.
 */
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
type Opened = ReturnType<typeof opened>
/**
 * Makes one line of a scripted reply: a Read of empty.png becomes `!call Read
 * {"file_path":"empty.png"}`.
 */
const call = (tool: string, input: object) => `!call ${tool} ${JSON.stringify(input)}`
/**
 * An empty result means that the native state was captured without a complaint.
 */
const nativeNotes = ({ omissions }: { omissions: string[] }) =>
  omissions.filter(note => note.startsWith('native-state'))

test('native state holds what the runtime wrote: pictures, tools, a helper, a fork, a compaction, a kill', async () => {
  const fixture = await backupsFixture()
  const { live, say, backUp, store, nativeStore, folder, settings, schedules } = fixture
  const agentId = await fixture.newCompanion()
  const main = `main:${agentId}`
  writeFile(join(folder, 'empty.png'), '')
  await say(agentId, 'My name is Ada.', {
    attachments: [{ kind: 'image', name: 'a.png', mediaType: 'image/png', data: PNG }],
  })
  // Between the two spaces of the second `!call` the tool's name is missing, so the history also
  // holds a nameless call.
  await say(agentId, `!think Hm.\n${call('Read', { file_path: 'empty.png' })}\n!call  {} => Nameless\n!say Seen.`)
  await say(agentId, `${call('Task', { description: 'Look', prompt: '!say The helper was here.' })}\n!say Good.`)
  const { chat } = await say(agentId, '!say Summarise me.', { conversationId: null })
  const client = await live.connection.ensureClient()
  // Forked while the chat has one question and one answer. What is said and compacted in the
  // original afterwards must not reach the fork, whose record therefore counts 2 messages below.
  const fork = await client.conversations.fork(chat.id)
  // The blank summary is there for the title: the backup has to call this chat "Untitled chat".
  await client.conversations.update(fork.id, { archived: true, summary: ' ' })
  for (const text of ['!say Two.', '!say Three.']) await say(agentId, text, { conversationId: chat.id })
  await new Commands(fixture.road).runCommand(chat.id, 'compact', '')
  await schedules.addSchedule({ agentId, name: 'Tea', cron: '0 16 * * *', prompt: 'Tea?', recurring: true })

  let from = fixture.events.length
  // After its text the reply stays open, so a turn is active when the backup looks at the native
  // state.
  sent(await fixture.send(agentId, '!say Half a\n!silent'))
  // The question holds the word "Half" as well, but not right behind a quotation mark. Together
  // with "assistant" this waits for the reply itself.
  await fixture.event(
    event =>
      event.type === 'turn.rows' &&
      JSON.stringify(event.rows).includes('"assistant"') &&
      JSON.stringify(event.rows).includes('"Half'),
  )
  // The turn outlasts the fixture's patience. The backup is made all the same and names what it
  // lacks.
  expect(nativeNotes(await backUp(agentId))).toEqual([
    "native-state/manifest.json: Wait for the companion's active turn before capturing native state.",
  ])
  // With a minute of patience the same backup waits for the turn. The progress event shows that it
  // really waits before the turn is stopped; stopped earlier, the turn might be over before the
  // backup looked.
  fixture.patience.waitMs = 60_000
  const waiting = backUp(agentId)
  await fixture.event(event => event.type === 'backup.progress' && event.what.endsWith('once no reply runs'))
  await stopTurn(fixture.road, main)
  expect(nativeNotes(await waiting)).toEqual([])

  from = fixture.events.length
  sent(await fixture.send(agentId, '!say Half b\n!silent'))
  await fixture.event(event => event.type === 'turn.rows' && JSON.stringify(event.rows).includes('Half b'))
  const [running] = await fixture.runtimes()
  // The runtime is frozen first, so that it can't write anything between the half line added here
  // and its end. The file then looks as if the process had died while writing a message. SIGKILL
  // also ends a process that is frozen.
  process.kill(running!.pid, 'SIGSTOP')
  appendFileSync(
    join(nativeStore, conversationPrefix(agentId, 'default'), 'messages.jsonl'),
    '{"type":"message","id":"cut o',
  )
  process.kill(running!.pid, 'SIGKILL')
  await fixture.finished(main, from)
  // The next backup needs a connection, so the test waits until there is a client again.
  await eventually(() => live.connection.ensureClient())

  // This concerns the readable part of the backup: one picture is left out there, while the native
  // files that are compared below still contain it.
  settings.updateBackupSettings({ includePictures: false })
  const snapshot = await backUp(agentId, true)
  // The list is complete, so it also says that neither the half line nor the kill has cost the
  // backup its native state.
  expect(snapshot.omissions).toEqual([
    expect.stringMatching(/^Local memory working tree/),
    '1 picture left out (pictures are switched off for backups).',
    expect.stringMatching(/^Configuration coverage/),
    expect.stringMatching(/^Capture is non-atomic/),
  ])
  expect(snapshot).toMatchObject({
    app: 'Tallowmere 1.2.3',
    counts: { conversations: 3, schedules: 1, scheduleRuns: 1 },
  })
  expect(await snapshot.json(`conversations/${fork.id}/meta.json`)).toMatchObject({
    title: 'Untitled chat',
    archived: true,
    count: 2,
  })
  expect(await snapshot.json('agent.json')).toMatchObject({ name: 'Wren', connection: 'local' })
  expect(await snapshot.json('recovery/connection.json')).toEqual(
    fixture.connectionIdentity.recoveryConnectionReference(),
  )

  const { archive, expected } = (await readStoredArchive(
    await canonicalSnapshotView(store, store.readSnapshot(agentId, snapshot.id)),
  ))!
  let all = ''
  // Nothing has been written since the backup, so each archived file can be compared byte for byte
  // with the one in the runtime's store.
  for (const file of archive.files) {
    expect((await fileBytes(file)).equals(readFileSync(join(nativeStore, file.path)))).toBe(true)
    all += await fileBytes(file)
  }
  for (const kept of [PNG, 'The helper was here.', '(empty file)']) expect(all).toContain(kept)
  const summarised = expected.find(({ id }) => id === chat.id)!
  expect([expected.length, summarised.compactions.length]).toEqual([4, 1])
  // The compaction takes messages out of the list in use, but their rows stay in the file, so
  // there are more rows than ids.
  expect(summarised.rows.size).toBeGreaterThan(summarised.messageIds.length)

  // The memory is in the backup twice, as a Git bundle and as single files. Cloned into a folder
  // named `memory`, the bundle gives the same paths as the snapshot, and both forms must agree.
  const clone = temporaryFolder()
  writeFile(join(clone, 'bundle'), await snapshot.read('memory.git.bundle'))
  execFileSync('git', ['clone', '-q', 'bundle', 'memory'], { cwd: clone })
  const memory = snapshot.paths.filter(path => path.startsWith('memory/'))
  // Without this, a backup with no memory at all would pass the loop below.
  expect(memory.length).toBeGreaterThan(0)
  for (const path of memory) expect(readFileSync(join(clone, path))).toEqual(await snapshot.read(path))
})

test('what a handover compares has no further part or field: with one, no earlier copy could take over', async () => {
  const { newCompanion, schedules, backUp } = await backupsFixture()
  const agentId = await newCompanion()
  // The fields of a schedule can only be read from the file if there is one.
  await schedules.addSchedule({ agentId, name: 'Tea', cron: '0 16 * * *', prompt: 'Tea?', recurring: true })
  const { paths, json } = await backUp(agentId)
  const parts = new Set(paths.map(path => path.split('/')[0]!))
  // Takes the first item of a list and an object as it is: `[[s1, s2]].flat()[0]` is `s1`,
  // `[agent].flat()[0]` is `agent`. The names are joined in their order, so a field that moves
  // fails the test as well.
  const keysOf = async (path: string) => Object.keys([await json(path)].flat()[0]).join(' ')
  expect({
    parts: [...parts].filter(part => !NOT_COMPARED.includes(part)).join(' '),
    agent: await keysOf('agent.json'),
    schedule: await keysOf('schedules.json'),
    tallowmere: await keysOf('tallowmere.json'),
    extras: await keysOf('extras.json'),
  }).toEqual({
    parts:
      'agent.json memory memory.git.bundle conversations schedules.json tallowmere.json repositories.json extras.json recovery native-state attachments.json consistency.json',
    agent:
      'id name description system created_at llm_config model model_settings compaction_settings context_window_limit message_ids tags connection',
    schedule:
      'id agentId conversationId name description cron timezone recurring prompt status scheduledFor lastRunAt lastRunOutcome lastRunError fireCount',
    tallowmere: 'look favourite channelChatModes',
    extras:
      'scheduleRuns channelRoutes channelBots conversationSettings skills connectors configurationCoverage continuationCoverage archivalPassages',
  })
})

test('a run builds on the last sound backup, never on a damaged or an old one', async () => {
  const { say, backUp, store, settings, newCompanion, eventsOf } = await backupsFixture()
  const agentId = await newCompanion()
  // More than a page in a named chat: in ascending order the runtime must tell of newer messages.
  const { chat } = await say(agentId, Array(110).fill('!call X {} => ok').join('\n'), { conversationId: null })
  const chunk = `conversations/${chat.id}/0001.jsonl`
  // Adds to each backup how the history of the named chat was read, since `mode` is what this test
  // is about.
  const run = async (full = false) => {
    const snapshot = await backUp(agentId, full)
    return { ...snapshot, mode: (await snapshot.json(`conversations/${chat.id}/meta.json`)).capture.mode }
  }
  const first = await run()
  // 110 calls with a result each make 220 messages, and the question comes on top.
  expect(first.counts.messages).toBeGreaterThan(220)
  expect(eventsOf('backup.progress').at(-1)).toEqual({
    type: 'backup.progress',
    agentId,
    done: 4,
    total: 4,
    what: 'done',
  })
  await say(agentId, '!say More.', { conversationId: chat.id })
  const second = await run()
  // The two new messages are the question and its answer.
  expect([first.mode, second.mode, second.counts.newMessages]).toEqual(['full-history', 'incremental', 2])
  // An incremental run moves `lastRun` and `verified` on to itself, but `lastFull` stays at the
  // first backup; otherwise the age of the last full reading would never grow.
  expect(settings.backupSettings()).toMatchObject({
    lastRun: { [agentId]: second.at },
    verified: { [agentId]: second.id },
    lastFull: { [agentId]: first.at },
  })
  expect((await run(true)).mode).toBe('full-history')
  // The last full backup is made a week old, and then a day younger than now, as after a clock
  // that was wrong. Neither may be built on.
  for (const age of [7 * DAY, -DAY]) {
    settings.updateBackupSettings({ lastFull: { [agentId]: new Date(Date.now() - age).toISOString() } })
    expect((await run()).mode).toBe('full-history')
  }
  const sound = await run()
  // The damaged piece belongs to the backup that the next run would build on, so that run reads
  // the whole history. It also stores the piece again under the same hash, which is why the older
  // backup passes its check afterwards.
  flipByte(store.objectPath(sound.entry('agent.json').hash))
  const mended = await run()
  expect([sound.mode, mended.mode, (await sound.check()).ok]).toEqual(['incremental', 'full-history', true])
  // Read anew, the same messages give the same bytes and so the same piece.
  expect(mended.entry(chunk)).toEqual(sound.entry(chunk))
  // One that was checked in another folder says nothing here, and a damaged one still has what was said.
  settings.updateBackupSettings({ verified: { [agentId]: first.id.replace('20', '19') } })
  expect((await run()).mode).toBe('incremental')
  flipByte(store.objectPath((await run()).entry('agent.json').hash))
  const last = await run()
  // Though the newest backup is damaged, it still tells which messages were known, so none is
  // counted as new.
  expect(last.counts.newMessages).toBe(0)
  const fileOf = ({ id }: { id: string }) => join(store.snapshotsDir(agentId), `${id}.json`)
  // Here the snapshot's own record is cut short, not one of its pieces. The next run still finds
  // something to build on and has as many messages as before.
  truncateSync(fileOf(last), 5000)
  const next = await run()
  expect([next.mode, next.counts.messages]).toEqual(['incremental', last.counts.messages])
  // A changed byte inside the record ends differently from the cut: the whole history is read
  // again, yet no message counts as new.
  flipByte(fileOf(next), 5000)
  expect(await run()).toMatchObject({ mode: 'full-history', counts: { ...next.counts, newMessages: 0 } })
})

test('a backup with little new doesn’t read again what hasn’t changed, also after a start, and a full one does', async () => {
  const fixture = await backupsFixture()
  const { backUp, backUpAfterStart, backupSources, store, say, newCompanion, nativeStore, folder } = fixture
  const agentId = await newCompanion()
  await say(agentId, '!say Hello.')
  const memory = join(nativeStore, 'memfs', agentId, 'memory')
  // A hundred files, so that the number of pieces opened shows clearly whether a run has read
  // everything again.
  const notes = Array.from({ length: 100 }, (_, index) => join(memory, `note-${index}.md`))
  for (const note of notes) writeFileSync(note, `About ${note}`)
  // What was written this very moment could change once more without a trace.
  const { now } = Date
  // `now` was taken before the spy was set, so the mock doesn't call itself. The clock runs an
  // hour ahead, which makes the files just written look an hour old.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + DAY / 24)
  // An authenticated piece needs its tag set before it can be deciphered, so these calls count the
  // pieces that are opened.
  const opening = vi.spyOn(Decipheriv.prototype as unknown as { setAuthTag(tag: Buffer): unknown }, 'setAuthTag')
  // The spies sit on `Date` and on a shared prototype, so they have to go even when the test
  // fails, or later tests would run with them.
  onTestFinished(() => {
    clock.mockRestore()
    opening.mockRestore()
  })
  const opens = async (run: () => Promise<Opened>) => {
    opening.mockClear()
    const backup = await run()
    return { backup, pieces: opening.mock.calls.length }
  }
  const all = (count: number) => count > notes.length
  const full = await backUp(agentId, true)
  const listMessages = vi.spyOn(backupSources, 'backupMessages')
  // The chat is carried over unread, and its record says on what it was built.
  const second = await backUp(agentId)
  expect(listMessages).not.toHaveBeenCalled()
  const chat = `conversations/main:${agentId}/meta.json`
  // Only `mode` and `baseline` may differ from the record of the full backup. `toEqual` takes a
  // field that is undefined for one that isn't there.
  const { capture, ...rest } = await second.json(chat)
  expect({ ...rest, capture: { ...capture, mode: 'full-history', baseline: undefined } }).toEqual(await full.json(chat))
  expect(capture).toMatchObject({ mode: 'incremental', baseline: full.id })
  expect((await second.check()).ok).toBe(true)
  // Once in the same process and once after a start, when nothing is left in memory. Both must
  // stay at or below a hundred pieces, and the full backup after them must not.
  const quiet = await opens(() => backUp(agentId))
  const started = await opens(() => backUpAfterStart(agentId))
  expect([quiet, started].map(({ pieces }) => all(pieces))).toEqual([false, false])
  expect(all((await opens(() => backUp(agentId, true))).pieces)).toBe(true)

  // A chat in which nothing was said costs a backup no piece of its own.
  const record = ({ entries }: Opened) => entries.find(({ path }) => path.endsWith('/meta.json'))
  // The same entry means the same piece, so a quiet run refers to the chat's record instead of
  // storing another.
  expect(record(started.backup)).toEqual(record(quiet.backup))
  await say(agentId, '!say More.')
  const later = await backUpAfterStart(agentId)
  expect(later.counts.newMessages).toBe(2)
  expect(record(later)).not.toEqual(record(quiet.backup))

  // Another text of the same length, with the time of the old one.
  const { atime, mtime } = statSync(notes[7]!)
  // "About" and "ABOUT" have the same length, and the old modification time is put back. A run
  // that went by size and modification time alone would carry over the old text.
  writeFileSync(notes[7]!, `ABOUT ${notes[7]}`)
  utimesSync(notes[7]!, atime, mtime)
  const piece = await store.getObject((await backUpAfterStart(agentId)).entry('memory/note-7.md').hash)
  expect(piece.toString()).toMatch(/^ABOUT/)

  // Damage is found, also when the piece has its old time.
  const damaged = store.objectPath(later.entry('memory/note-8.md').hash)
  const before = statSync(damaged)
  flipByte(damaged)
  utimesSync(damaged, before.atime, before.mtime)
  // The new backup refers to the same piece, so it can only pass if the damage was noticed and the
  // piece written again.
  expect((await (await backUpAfterStart(agentId)).check()).ok).toBe(true)

  // What was kept counts only whole.
  const [kept] = readdirSync(join(folder, 'backup-uses')).filter(name => name.endsWith(agentId))
  // What earlier runs have kept about the companion is damaged by one byte. It must then be
  // dropped as a whole, so the next run opens every piece again.
  flipByte(join(folder, 'backup-uses', kept!))
  expect(all((await opens(() => backUpAfterStart(agentId))).pieces)).toBe(true)
})

test('a backup that doesn’t read back doesn’t count, and says so until it passes', async () => {
  const { backupRuns, store, settings, newCompanion, surroundings } = await backupsFixture()
  const agentId = await newCompanion()
  // Watches the writes without changing them; the first result belongs to `agent.json`, as the
  // check further down shows.
  const writes = vi.spyOn(BackupStore.prototype, 'putObject')
  const { listSkills } = surroundings
  // The list of skills is asked for in the middle of a capture. By then the first piece is
  // written, and removing it here leaves a backup that lacks it.
  surroundings.listSkills = async () => {
    rmSync(store.objectPath((await writes.mock.results[0]!.value).hash))
    return []
  }
  const message =
    "Backup verification: The new backup didn't check out (1 piece(s) missing, 0 damaged). Older backups were kept; try again."
  await expect(backupRuns.backUpNow(agentId)).rejects.toThrow(message)
  writes.mockRestore()
  expect(settings.backupSettings()).toMatchObject({ lastError: { [agentId]: { message } } })
  // Nothing is noted as a last run, so the failed backup doesn't count as one.
  expect(settings.backupSettings().lastRun).toEqual({})
  const [failed] = await backupRuns.listBackups(agentId)
  expect(failed!.omissions[0]).toMatchObject({ code: 'failed-check' })
  expect((await backupRuns.verifyBackup(agentId, failed!.id)).missing).toEqual(['agent.json'])

  surroundings.listSkills = listSkills
  const good = await backupRuns.backUpNow(agentId)
  expect(settings.backupSettings().lastError).toEqual({})
  // The good backup has stored the missing piece again under the same hash, so the failed one is
  // whole too. Passing this check also takes away its mark, and with it the first of its notes in
  // the list below.
  expect((await backupRuns.verifyBackup(agentId, failed!.id)).ok).toBe(true)
  expect(await backupRuns.listBackups(agentId)).toEqual([good, { ...failed, omissions: failed!.omissions.slice(1) }])
})

test('a full drive gets room from what may go, and one that is pulled out is called that', async () => {
  const { backupRuns, backUp, store, newCompanion } = await backupsFixture()
  const agentId = await newCompanion()
  const first = await backUp(agentId)
  for (const age of [45, 35]) {
    const at = new Date(Date.now() - age * DAY).toISOString()
    // Each age is planted twice: for this companion, and without an id for AGENT, whose backups
    // must stay.
    await plantSnapshot(store, [['a', 'memory', 'a']], { agentId, at })
    await plantSnapshot(store, [['a', 'memory', 'a']], { at })
  }
  const kept = async (id: string) => (await store.listSnapshots(id)).length
  const problem = vi.spyOn(BackupStore.prototype, 'writeProblem')
  // The drive counts as full while this companion has more than one backup. Of its three, those of
  // 45 and 35 days go, and the new one makes two; the other companion keeps its two.
  problem.mockImplementation(async () => ((await kept(agentId)) > 1 ? 'The drive is full.' : null))
  await backUp(agentId)
  expect([await kept(agentId), await kept(AGENT)]).toEqual([2, 2])
  problem.mockRestore()

  // What a backup has written before the drive was full goes with it.
  const pieces = () => globSync('objects/*/*', { cwd: store.root }).length
  const before = pieces()
  // Kept before the spy takes its place, which would otherwise call itself. The mock is a
  // `function` because it needs the store as its `this`.
  const put = BackupStore.prototype.putObject
  const full = vi.spyOn(BackupStore.prototype, 'putObject').mockImplementation(function (this: BackupStore, plain) {
    // Small pieces are still written and the first large one fails, so there is something to clear
    // away. The count must then be as before, and the older backup must not have lost a piece that
    // both use.
    if (plain.length > 1000) throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
    return put.call(this, plain)
  })
  await expect(backupRuns.backUpNow(agentId, true)).rejects.toThrow('The disk is full.')
  full.mockRestore()
  expect([pieces(), (await first.check()).ok]).toEqual([before, true])

  // The folder disappears at the first write. The bare ENOENT has to reach the person as a folder
  // that is gone.
  vi.spyOn(BackupStore.prototype, 'putObject').mockImplementationOnce(async () => {
    rmSync(store.root, { recursive: true })
    throw Object.assign(new Error('ENOENT'), { code: 'ENOENT' })
  })
  const gone = "Backup capture: The backup folder isn't there any more."
  await expect(backupRuns.backUpNow(agentId, true)).rejects.toThrow(gone)
})

test('runs go one after another, end with a changed folder, and stop at the quit', async () => {
  const { backupRuns, backupFolder, store, root, newCompanion, surroundings, quit, atQuit } = await backupsFixture()
  const [a, b] = [await newCompanion('A'), await newCompanion('B')]
  // Holds a run at the list of skills until the test lets it go. `reached` looks up `held` at each
  // call, so a new promise serves the second half.
  let held = Promise.withResolvers<never[]>()
  const reached = vi.fn((_agentId: string) => held.promise)
  surroundings.listSkills = reached
  // Turns every ending into a text, so that the failure of one run neither hides the other nor
  // stays unhandled.
  const start = () =>
    Promise.all(
      [a, b].map(id =>
        backupRuns.backUpNow(id).then(
          () => 'made',
          (error: Error) => error.message,
        ),
      ),
    )

  let outcomes = start()
  // The second companion only waits in the queue, but it already counts as running.
  await expect(backupRuns.backUpNow(b)).rejects.toThrow('A backup of this companion is already running.')
  await eventually(() => expect(reached.mock.calls).toEqual([[a]]))
  // The first run is held in the old folder when the folder changes, so its next check ends it.
  // The second hasn't started and goes into the new folder, which then holds that companion alone.
  backupFolder.adoptBackupFolder(temporaryFolder())
  held.resolve([])
  expect(await outcomes).toEqual([
    expect.stringMatching(/^Backup capture: The source account, connection or backup folder changed/),
    'made',
  ])
  expect((await backupFolder.openStore().listCompanions()).map(({ agentId }) => agentId)).toEqual([b])

  backupFolder.adoptBackupFolder(root)
  held = Promise.withResolvers()
  outcomes = start()
  // Two calls come from the first round; the third is the first companion again, held at the same
  // place.
  await eventually(() => expect(reached).toHaveBeenCalledTimes(3))
  // Called before the hold is let go and awaited only after it, so the run meets the quit at its
  // next step instead of finishing first.
  const quitting = quit()
  held.resolve([])
  await quitting
  const closing = 'Tallowmere was closing, so the backup was stopped.'
  // The first was stopped within its capture, which puts the step before the message. The second
  // was stopped before it began and gives the bare reason.
  expect(await outcomes).toEqual([`Backup capture: ${closing}`, closing])
  // Still three calls, so the waiting run never got to its capture, and no backup was left in the
  // folder.
  expect([reached.mock.calls.length, await store.listCompanions()]).toEqual([3, []])
  for (const reopen of atQuit.reopen) reopen()
  expect(await start()).toEqual(['made', 'made'])
})

test('throw-away captures equal a backup, miss no change, change nothing and leave nothing', async () => {
  const { backupRuns, backUp, store, settings, say, newCompanion, surroundings, eventsOf, quit, nativeStore } =
    await backupsFixture()
  const agentId = await newCompanion()
  await say(agentId, '!say Hello.')
  const created = vi.spyOn(BackupStore, 'throwAway')
  // The folders are known from the calls of `throwAway`, so those that were left behind can be
  // counted on the disk.
  const foldersLeft = () => created.mock.calls.filter(([folder]) => existsSync(folder)).length
  const before = settings.backupSettings()
  const source = await backupRuns.captureSourceSnapshot(agentId)
  // Such a capture leaves no trace in the settings and sends no progress.
  expect([settings.backupSettings(), eventsOf('backup.progress')]).toEqual([before, []])
  const { snapshot } = await canonicalSnapshotView(store, store.readSnapshot(agentId, (await backUp(agentId)).id))
  // The observation of a capture carries its own start and end time, so two captures could never
  // agree on it.
  const lasting = (entries: { kind: string }[]) => entries.filter(({ kind }) => kind !== 'capture-observation')
  expect(lasting(source.entries)).toEqual(lasting(snapshot.entries))
  expect(JSON.parse((await source.readObject(source.entries[0]!.hash)).toString()).id).toBe(agentId)

  /** What a handover compares: it has the chats by the runtime's own files. */
  const dataNow = async () => {
    const { entries, readObject } = await backupRuns.captureSourceSnapshot(agentId)
    return snapshotDataFingerprint(entries, readObject)
  }
  const memory = join(nativeStore, 'memfs', agentId, 'memory')
  const seen = [await snapshotDataFingerprint(source.entries, source.readObject)]
  // With nothing changed the fingerprint must be the same, or the differences below would prove
  // nothing.
  expect(await dataNow()).toBe(seen[0])
  const note = join(memory, 'note.md')
  const transcript = join(nativeStore, conversationPrefix(agentId, 'default'), 'messages.jsonl')
  // An empty commit changes the history and no file. Name and address are given along, so it
  // doesn't depend on Git's settings on the computer.
  const commit = ['-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '-q', '--allow-empty', '-m', 'Note']
  // One capture follows each change, building on the one before. "one" and "two" are equally long,
  // as are "Hello" and "Howdy", so the size of a file can't give those changes away.
  for (const change of [
    () => writeFileSync(note, 'one'),
    () => writeFileSync(note, 'two'),
    () => execFileSync('git', commit, { cwd: memory }),
    () => writeFileSync(transcript, readFileSync(transcript, 'utf8').replace('Hello', 'Howdy')),
    () => say(agentId, '!say Hello again.'),
  ]) {
    await change()
    seen.push(await dataNow())
  }
  // The state at the start and five changes, each with a fingerprint of its own, make six.
  expect(new Set(seen).size).toBe(6)
  // All captures of the same companion have shared one store.
  expect(foldersLeft()).toBe(1)
  await backupRuns.forgetSource()
  expect(foldersLeft()).toBe(0)

  await backupRuns.captureSourceSnapshot(agentId)
  // A message arrives while the extras are read. The throw-away capture fails because of it, while
  // the lasting backup is made and mentions it.
  surroundings.listSkills = async () => {
    await say(agentId, '!say Meanwhile.')
    return []
  }
  await expect(backupRuns.captureSourceSnapshot(agentId)).rejects.toThrow('metadata changed during capture; retry')
  expect((await backUp(agentId)).omissions).toContainEqual(
    expect.stringMatching(/^Capture observations: .* changed while the backup ran/),
  )
  // The failed capture has removed its store itself; nobody called `forgetSource`.
  expect(foldersLeft()).toBe(0)
  surroundings.listSkills = async () => []
  await backupRuns.captureSourceSnapshot(agentId)
  await quit()
  expect(foldersLeft()).toBe(0)
  created.mockRestore()
})

test('a companion on the person’s own server is backed up without memory, and the backup says so', async () => {
  const server = await TestServer.start()
  // The address gets a query, so that the label in the backup can be checked for not containing
  // it.
  const fixture = await backupsFixture({
    backend: 'remote',
    serverUrl: `${server.url}/?key=sk-1`,
    serverToken: `raw:${server.token}`,
  })
  const agentId = await fixture.newCompanion()
  await fixture.say(agentId, '!say Hello.')
  const snapshot = await fixture.backUp(agentId)
  expect(snapshot.counts).toMatchObject({ messages: 2, memoryFiles: 0, repositoryFiles: 0 })
  // Only the first 34 characters of each note are compared, but number and order of the notes must
  // fit.
  expect(snapshot.omissions.map(note => note.slice(0, 34))).toEqual([
    "Memory files aren't on this comput",
    'This backup holds no memory files:',
    'Configuration coverage: Configurat',
    'native-state/manifest.json: This r',
    'Capture is non-atomic: no authorit',
  ])
  expect((await snapshot.json('agent.json')).connection).toBe(`remote:${server.url}/`)
  expect(await fixture.connectionCheck.runCaptureDiagnostic(agentId)).toMatchObject({
    backend: 'remote',
    messagesRead: 2,
    bounded: false,
  })
  await expect(fixture.localRecovery.getLocalRecoveryClient()).rejects.toThrow('Recovery requires the local backend.')

  // With the server gone, the first read already fails. The message names the operation and a
  // code, and nothing of the request.
  await server.end('SIGKILL')
  await expect(fixture.backUp(agentId)).rejects.toThrow(
    'Backup preflight: Backup source operation failed [operation=agent.retrieve, code=connection_failed]. Request details omitted.',
  )
})

test('a recovery creates on the running runtime only, and publishes while none runs', async () => {
  const { live, localRecovery, runtime, runtimes, send, finished, road } = await backupsFixture()
  const client = await localRecovery.getLocalRecoveryClient()
  const agentId = await client.createAgent({ name: 'Copy', model: 'built-in/companion' })
  // Checks the state from within: no runtime, no new client, no second stop. It then fails on
  // purpose; if one of its own expectations failed, another error than "The disk is full." would
  // come out below.
  const publish = vi.fn(async () => {
    expect(await runtimes()).toEqual([])
    await expect(live.connection.ensureClient()).rejects.toThrow('stopped briefly')
    await expect(localRecovery.withLocalRecoveryRuntimeStopped(publish)).rejects.toThrow(
      'requires an idle owned local runtime',
    )
    throw new Error('The disk is full.')
  })
  // The open turn keeps the runtime busy, so the attempt gives up after 300 milliseconds, before
  // anything is published.
  const chat = sent(await send(agentId, '!silent'))
  localRecovery.patienceMs = 300
  await expect(localRecovery.withLocalRecoveryRuntimeStopped(publish)).rejects.toThrow('Wait for active turns')
  await stopTurn(road, chat.id)
  await finished(chat.id)
  await expect(localRecovery.withLocalRecoveryRuntimeStopped(publish)).rejects.toThrow('The disk is full.')
  // The runtime is back although the publishing failed. The client from before belongs to the
  // earlier connection and must refuse to create anything now.
  expect(live.connection.getConnection().status).toBe('ready')
  await expect(client.createAgent({ name: 'Late' })).rejects.toThrow('Connection changed before recovery creation.')

  // A runtime that doesn't stop once is followed by a working connection. If it never stops, the
  // connection shows an error instead of starting a second one beside it.
  const stopped = vi.spyOn(runtime, 'whenStoppedStrict').mockRejectedValueOnce(new Error('It stays.'))
  await expect(localRecovery.withLocalRecoveryRuntimeStopped(publish)).rejects.toThrow('It stays.')
  await eventually(() => expect(live.connection.getConnection().status).toBe('ready'))
  stopped.mockRejectedValue(new Error('It stays.'))
  await expect(localRecovery.withLocalRecoveryRuntimeStopped(publish)).rejects.toThrow('It stays.')
  await eventually(() =>
    expect(live.connection.getConnection()).toMatchObject({ error: expect.stringMatching(/^The previous runtime/) }),
  )
  // Of all the attempts only one found the runtime stopped and came as far as publishing.
  expect(publish).toHaveBeenCalledTimes(1)
})
