// Restores of a companion of this computer, from backups of what the running runtime wrote.
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { flipByte, plantSnapshot, writeFile } from '../../backup/fixture/store.ts'
import { readOwned } from '../../backup/native/capture-native-state.ts'
import { fingerprint } from '../../backup/native/native-archive.ts'
import { canonicalSnapshotView } from '../../backup/store/portable-view.ts'
import { stopTurn } from '../../chat/turn/stop-turn.ts'
import { Commands } from '../../commands/commands.ts'
import { snapshotDataFingerprint } from '../copies/data-fingerprint.ts'
import { gitIn, recoveryFixture } from '../fixture/recovery.ts'

// These tests run the real runtime and stop it for restores, which takes far longer than the
// default timeout allows.
vi.setConfig({ testTimeout: 180_000 })

/**
 * One message covers several causes, so a test has to bring about one cause at a time to know
 * which it met.
 */
const CHANGED = 'Recovery copy changed, is busy, or its automation cannot be proven off.'

// Follows one companion through the whole path: two backups, a restore, the opening by hand, a
// late confirmation, and a restore of the copy itself.
test('a companion comes back whole and locked, is opened by hand, goes on, and is restored once more', async () => {
  const fixture = await recoveryFixture()
  const { say, send, backUp, restore, wordsIn, memoryOf, fences, settings, store, nativeStore } = fixture
  const agentId = await fixture.newCompanion()
  await say(agentId, 'My name is Ada.')
  const { chat } = await say(agentId, '!say One.', { conversationId: null })
  for (const text of ['!say Two.', '!say Three.']) await say(agentId, text, { conversationId: chat.id })
  // Compacting one chat makes the comparison of words below cover a chat whose context was
  // shortened.
  await new Commands(fixture.road).runCommand(chat.id, 'compact', '')
  // Two files with different fates: the note has to come back, the script under skills has to stay
  // out of the copy.
  writeFile(join(memoryOf(agentId), 'notes/tea.md'), 'Earl Grey')
  writeFile(join(memoryOf(agentId), 'skills/brew/scripts/run.sh'), 'rm -rf ~')
  // Made so that the next backup, one message later, has an earlier one to build on.
  await backUp(agentId)
  await say(agentId, '!say Later.')
  const snapshot = await backUp(agentId)
  // Taken before the restore and compared after it, to prove that the source's own files weren't
  // touched.
  const sourceFiles = await fingerprint(await readOwned(nativeStore, agentId))
  // Selecting the source lets the test see that a restore leaves the selection alone and that the
  // opening moves it.
  settings.setAgentId(agentId)

  const { plan, result, copy, receipt } = await restore(snapshot)
  expect(result).toMatchObject({
    ...{
      ok: true,
      contextCoverage: 'native-all-conversations',
      gitAncestry: 'restored',
      activeContextRehydrated: true,
    },
    ...{ restoredParts: plan.supportedParts, unrestoredParts: plan.unrestoredParts },
  })
  // No "carry" here: the backup holds the runtime's own files, so nothing is converted.
  expect(fixture.steps()).toEqual([
    'preview check',
    'restore check',
    'restore memory',
    'restore save',
    'restore verify',
  ])
  expect(receipt).toMatchObject({
    source: { connection: 'local', agentId },
    sourceConnectionIdentity: receipt.targetConnectionIdentity,
    capabilities: ['manual', 'schedules', 'channels'],
  })
  // The pin outlives a successful restore and now names the copy it protects the backup for.
  expect(store.pins()).toMatchObject([{ id: result.pinId, snapshotId: snapshot.id, destinationAgentId: copy }])
  expect(await fixture.listRecoveryCopies()).toMatchObject([{ receiptId: receipt.id, handoverId: null }])
  expect(await fingerprint(await readOwned(nativeStore, agentId))).toBe(sourceFiles)

  // An id without a mapping makes this throw, so each lookup also proves that the restore reported
  // the id.
  const copied = (id: string) => result.mappings.find(({ originalId }) => originalId === id)!.destinationId
  expect(copied(`main:${agentId}`)).toBe(`main:${copy}`)
  // The words must agree for both chats, although the copies have ids of their own.
  for (const id of [`main:${agentId}`, chat.id]) expect(await wordsIn(copied(id))).toEqual(await wordsIn(id))
  async function messageIdsOf(owner: string) {
    const { messages } = await fixture.backupSources.backupMessages(`main:${owner}`, { limit: 10, order: 'asc' })
    // The part behind the first colon is cut off, so an id such as "x:0" counts as "x", the form
    // in which the mappings hold it.
    return messages.map(({ id }) => id!.split(':')[0]!)
  }
  const copiedIds = (await messageIdsOf(agentId)).map(copied)
  expect(copiedIds[0]).toMatch(/^ui-msg-/)
  // Mapping the source's ids has to give the copy's ids in the same order, so no message is lost,
  // doubled or moved.
  expect(copiedIds).toEqual(await messageIdsOf(copy))
  expect(readFileSync(join(memoryOf(copy), 'notes/tea.md'), 'utf8')).toBe('Earl Grey')
  expect(existsSync(join(memoryOf(copy), 'skills'))).toBe(false)
  // The parent of the copy's newest commit is the source's newest one: the restore kept the
  // history and put one commit on top.
  expect(gitIn(memoryOf(copy), 'rev-parse', 'HEAD^')).toBe(gitIn(memoryOf(agentId), 'rev-parse', 'HEAD'))
  // Empty output means that the commit holds everything in the folder, with nothing left changed
  // or untracked.
  expect(gitIn(memoryOf(copy), 'status', '--porcelain')).toBe('')

  // The incremental backup stands for the same data as a capture from scratch.
  const fresh = await canonicalSnapshotView(store, store.readSnapshot(agentId, (await backUp(agentId, true)).id))
  // The source hasn't changed since the restored backup, so a full capture has to give the
  // fingerprint that the receipt recorded.
  expect(await snapshotDataFingerprint(fresh.snapshot.entries, fresh.readObject)).toBe(receipt.sourceFingerprint)

  // Until it is opened the copy answers nobody, and the refusal arrives as an error in the reply.
  expect(await send(copy, 'Hello?')).toMatchObject({ error: expect.stringContaining('is fenced for recovery') })
  expect(settings.getSettings().agentId).toBe(agentId)
  expect(await fixture.openByHand(receipt.id)).toMatchObject({ destinationAgentId: copy, manualOnly: true })
  expect(settings.getSettings().agentId).toBe(copy)
  // Taken while the copy is unchanged, so that the message sent next makes the token outdated.
  const { token } = await fixture.previewManualRecoveryCopy(receipt.id)
  await say(copy, '!say Four.', { conversationId: copied(chat.id) })
  expect((await wordsIn(copied(chat.id))).at(-1)).toContain('Four.')

  // A confirmation that comes too late doesn't lock what is in use.
  for (const _ of [1, 2]) await expect(fixture.confirmManualRecoveryCopy(token)).rejects.toThrow(CHANGED)
  // The copy is in use by now, so the refused confirmations have to leave it open and manual.
  expect(fences.isManualOnlyRecovery(copy)).toBe(true)

  // "Four." went to the other chat, so the main chat of the second copy still has to match the
  // first source's.
  const again = await restore(await backUp(copy))
  expect(await wordsIn(`main:${again.copy}`)).toEqual(await wordsIn(`main:${agentId}`))
})

// Brings about one obstacle after another and takes each away again, so that every refusal has a
// single cause.
test('a copy is opened only while it is fenced, unchanged and without automation', async () => {
  const fixture = await recoveryFixture()
  const { fences, settings, schedules, surroundings, previewManualRecoveryCopy, confirmManualRecoveryCopy } = fixture
  const agentId = await fixture.newCompanion()
  settings.setAgentId(agentId)
  const { copy, receipt } = await fixture.restore(await fixture.backUp(agentId))
  // Kept to compare with later: a failed opening has to put back this very fence and not a new
  // one.
  const fence = fences.fenceOfCopy(copy)
  const preview = () => previewManualRecoveryCopy(receipt.id)

  const note = join(fixture.memoryOf(copy), 'new.md')
  writeFile(note, 'Written since.')
  await expect(preview()).rejects.toThrow(CHANGED)
  // Without the extra file the copy equals its receipt again, and the next refusal can't be blamed
  // on it.
  rmSync(note)

  // Even a schedule that isn't due counts as automation, so its mere existence has to block the
  // opening.
  const schedule = await schedules.addSchedule({
    agentId: copy,
    name: 'Tea',
    cron: '0 16 * * *',
    prompt: 'Tea?',
    recurring: true,
  })
  await expect(preview()).rejects.toThrow(CHANGED)
  await schedules.deleteSchedule(schedule.id)

  // A bot comes on between the opening and its proof.
  const { token } = await preview()
  const route = { channelId: 'telegram', accountId: 'a', chatId: 'c', conversationId: 'default', threadId: null }
  // The route is off while the copy is fenced and on once it is manual. The preview therefore
  // passes, and the check after the opening meets a running bot.
  surroundings.captureChannelInventory = async () => ({
    bots: [],
    routes: [{ ...route, enabled: fences.isManualOnlyRecovery(copy) }],
  })
  await expect(confirmManualRecoveryCopy(token)).rejects.toThrow(CHANGED)
  // The failed opening is undone: the old fence stands again and the source is still the one
  // selected.
  expect([fences.fenceOfCopy(copy), settings.getSettings().agentId]).toEqual([fence, agentId])

  // Previewed while the fence stands, so the confirmation fails for the missing fence and not for
  // a missing token.
  const later = await preview()
  fences.unfenceAgentForRecovery(copy)
  await expect(confirmManualRecoveryCopy(later.token)).rejects.toThrow('This is not a fenced recovery copy.')
  await expect(preview()).rejects.toThrow('This is not a fenced recovery copy.')
  // The refusals don't bring the fence back, since this companion may be in use without one.
  expect(fences.isAgentRecoveryFenced(copy)).toBe(false)

  // The receipt belongs to this computer's connection, so with a remote server selected the copy
  // can be neither opened nor restored again.
  settings.updateSettings({ backend: 'remote', serverUrl: 'ws://127.0.0.1:1' })
  await expect(preview()).rejects.toThrow("Select the recovery copy's original account and connection first.")
  await expect(fixture.previewBackupRestore(agentId, receipt.snapshotId)).rejects.toThrow(
    'This computer or Ruror Oviva only',
  )
})

// Planted backups hold the companion's record and its memory but no chats, so the restore has to
// build the companion from those.
test('without native state the memory comes back in its own layout, and a refused model leaves nothing', async () => {
  const fixture = await recoveryFixture()
  const { store, memoryOf } = fixture
  // Fields of the argument go over the default record, which has no model. The time keeps the two
  // backups apart.
  const planted = (agent: object, at: string) =>
    plantSnapshot(
      store,
      [
        ['agent.json', 'agent', JSON.stringify({ system: 'Be Wren.', ...agent })],
        ['memory/system/persona.md', 'memory', 'I am Wren.'],
      ],
      { at },
    )

  // The fixture has no provider for this model. As there are no chats, the model stays in the
  // request and the runtime gets to refuse it.
  const refused = await fixture.preview(await planted({ model: 'openai/gpt-5' }, '2026-01-01T00:00:00.000Z'))
  const failed = await fixture.restoreBackupCopy(refused.token)
  expect(failed).toMatchObject({ ok: false, error: expect.stringMatching(/model openai\/gpt-5, so no copy was made/) })
  // The refusal makes certain that no companion exists, so nothing is marked unknown and the pin
  // is released.
  expect([failed.allocationUnknown, failed.pinId, store.pins()]).toEqual([undefined, undefined, []])

  const { copy, receipt } = await fixture.restore(await planted({}, '2026-01-02T00:00:00.000Z'))
  // The planted "memory/system/persona.md" lands in "system", the layout it had in the backup.
  expect(readdirSync(memoryOf(copy)).sort()).toEqual(['.git', 'recovery-archives', 'system'])
  // A planted backup doesn't say which connection it came from, so the receipt can't name one and
  // offers no further capabilities.
  expect(receipt).toMatchObject({
    ...{ contextCoverage: 'archive-only', capabilities: [] },
    ...{ source: { connection: 'unknown' }, sourceConnectionIdentity: null },
  })
  await fixture.openByHand(receipt.id)
  await fixture.say(copy, '!say Here.')
  // The new message and its answer are all there is, since no earlier chat came along.
  expect(await fixture.wordsIn(`main:${copy}`)).toHaveLength(2)
})

test('folders that this computer would refuse halfway through are told by the preview', async () => {
  const { store, preview } = await recoveryFixture()
  const snapshot = await plantSnapshot(store, [
    ['memory/Notes/a.md', 'memory', 'A'],
    ['memory/Notes/b.md', 'memory', 'B'],
    ['memory/notes/c.md', 'memory', 'C'],
  ])
  // The first two files agree on "Notes". The third differs from them in case alone and is the one
  // that is named.
  expect((await preview(snapshot)).blockers).toEqual(['Conflicting memory destination: notes/c.md'])
})

// The restore has to stop the runtime, which would cut off a running reply, so it waits and then
// gives up before making a copy.
test('a restore cuts off no reply, whoever asked for it, and then leaves no copy behind', async () => {
  const { store, live, newCompanion, runSchedule, preview, restoreBackupCopy, localRecovery, road } =
    await recoveryFixture()
  const agentId = await newCompanion()
  expect(await live.running.isAtWork()).toBe(false)
  // The wait for running replies is cut to 300 ms, so the refusal comes soon.
  localRecovery.patienceMs = 300
  // Started by a schedule and not by a person, with a turn that stays at work until it is stopped.
  await runSchedule(agentId, '!silent')
  await eventually(async () => expect(await live.running.isAtWork(agentId)).toBe(true))
  const { token } = await preview(await plantSnapshot(store, [['memory/a.md', 'memory', 'A']]))
  expect(await restoreBackupCopy(token)).toMatchObject({ ok: false, error: expect.stringMatching(/^Wait for all/) })
  const { agents } = await live.connection.ensureClient()
  // The source is still the single companion and no pin is left, so the refusal came before
  // anything was made.
  expect([(await agents.list({ limit: 10 })).length, store.pins()]).toEqual([1, []])
  expect(await live.running.isAtWork(agentId)).toBe(true)
  await stopTurn(road, `main:${agentId}`)
  localRecovery.patienceMs = 30_000
  // The refusal gave the token back, so the same preview serves once the reply has ended and the
  // wait is long again.
  expect((await restoreBackupCopy(token)).ok).toBe(true)
})

// Covers the moment between writing the copy and stopping the runtime, when another companion may
// begin a reply.
test('a restore waits for a reply that began after its copy, and reads the copy back beside another', async () => {
  const fixture = await recoveryFixture()
  const { live, localRecovery, send, say, wordsIn } = fixture
  const agentId = await fixture.newCompanion()
  const other = await fixture.newCompanion()
  await say(agentId, '!say One.')
  const snapshot = await fixture.backUp(agentId)

  const stopped = localRecovery.withLocalRecoveryRuntimeStopped.bind(localRecovery)
  // Replaces one call, and so puts a reply exactly before the runtime is stopped.
  vi.spyOn(localRecovery, 'withLocalRecoveryRuntimeStopped').mockImplementationOnce(async (...args) => {
    await send(other, '!pause 1500\n!say Waited for.')
    expect(await live.running.isAtWork(other)).toBe(true)
    // The real stop has to let the pause of 1.5 seconds run out, which the finished answer on the
    // next line proves.
    await stopped(...args)
    expect((await wordsIn(`main:${other}`)).at(-1)).toBe('Waited for.')
    // A second reply that doesn't end keeps the other companion busy while the copy is read back.
    await send(other, '!silent')
  })
  const { copy } = await fixture.restore(snapshot)
  expect(await wordsIn(`main:${copy}`)).toEqual(await wordsIn(`main:${agentId}`))
  // Still at work after the restore, so reading the copy back has cut nothing off.
  expect(await live.running.isAtWork(other)).toBe(true)
})

// Goes through the ways in which a token is refused. Those that made nothing leave it usable,
// which the one successful restore in the middle proves.
test('a token serves once, and only for the snapshot and the folder that were previewed', async () => {
  const fixture = await recoveryFixture()
  const { store, gate, preview, restoreBackupCopy, backupFolder } = fixture
  const snapshot = await plantSnapshot(store, [['memory/a.md', 'memory', 'A']])
  // The file of the single piece in this backup, to be damaged and mended in place.
  const piece = store.objectPath(store.readSnapshot(snapshot.agentId, snapshot.id).entries[0]!.hash)

  const { token } = await preview(snapshot)
  // While another recovery change holds the gate, the restore is refused at once and the token
  // stays good.
  await gate.withRecoveryMutation(() =>
    expect(restoreBackupCopy(token)).rejects.toThrow('Wait for the current settings'),
  )
  // Damaged after the preview, so it is the check at execution that has to find it.
  flipByte(piece)
  await expect(restoreBackupCopy(token)).rejects.toThrow(/damaged|decrypted/)
  const blocked = await preview(snapshot)
  expect(blocked.blockers).toHaveLength(1)
  // A preview with blockers gives a token that can't be used, so a damaged backup can't be
  // restored by way of it.
  await expect(restoreBackupCopy(blocked.token)).rejects.toThrow('Recovery preview expired or was already used.')
  // Flipping the same byte again brings back the old content, and the first token works.
  flipByte(piece)
  expect((await restoreBackupCopy(token)).ok).toBe(true)
  await expect(restoreBackupCopy(token)).rejects.toThrow('Recovery preview expired or was already used.')

  const late = await preview(snapshot)
  // One millisecond past the 15 minutes that a preview lasts.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 15 * 60_000 + 1)
  await expect(restoreBackupCopy(late.token)).rejects.toThrow('Recovery preview expired or was already used.')
  // The real clock has to be back before the next previews, or they would be dated in the future.
  clock.mockRestore()

  const open = []
  // Fifty fit, so neither the used token nor the expired one still takes up a place; the next
  // preview is refused.
  for (let count = 0; count < 50; count++) open.push(await preview(snapshot))
  await expect(preview(snapshot)).rejects.toThrow('Too many recovery previews are open.')
  backupFolder.adoptBackupFolder(temporaryFolder())
  // The token is still open and in time, but it was made for the folder that was in use before.
  await expect(restoreBackupCopy(open[0]!.token)).rejects.toThrow('The recovery destination or backup folder changed.')
  // Of all these attempts one made a copy, so one pin remains.
  expect(store.pins()).toHaveLength(1)
})

test('a copy whose receipt is not saved is no success, and stays locked', async () => {
  const fixture = await recoveryFixture()
  const { token } = await fixture.preview(await plantSnapshot(fixture.store, [['memory/a.md', 'memory', 'A']]))
  await fixture.listRecoveryCopies()
  // A plain file where the folder of the receipts belongs makes the saving fail after the copy is
  // made.
  writeFileSync(join(fixture.folder, 'recovery-receipts'), '')
  const result = await fixture.restoreBackupCopy(token)
  expect(result).toMatchObject({ ok: false, error: expect.stringContaining("The copy's receipt couldn't be saved") })
  // The copy exists and is named, but without a receipt it can't be opened by hand, so it has to
  // stay fenced.
  expect([result.receiptId, fixture.fences.isAgentRecoveryFenced(result.destinationAgentId!)]).toEqual([
    undefined,
    true,
  ])
})
