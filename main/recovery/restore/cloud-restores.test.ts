// Restores of a companion of Ruror Oviva, from backups of what the service holds: back onto it, and onto this computer.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRestClient } from '#letta-client'
import { startCloud } from '../../../platform/cloud/index.ts'
import { gitIn, recoveryFixture } from '../fixture/recovery.ts'

// Each test starts a service and runs real backups and restores against it, which takes far longer
// than the default timeout allows.
vi.setConfig({ testTimeout: 300_000 })

/**
 * Gives a test a companion with a main chat, a second chat and an attached repository, so that
 * each kind of content has something to lose.
 */
async function onCloud() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const token = cloud.createApiKey()
  const fixture = await recoveryFixture({ backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${token}` })
  // Without retries, a failed request of the test's own shows at once.
  const rest = createRestClient({ apiKey: token, baseUrl: cloud.apiUrl, maxRetries: 0 })
  const agentId = await fixture.newCompanion()
  await fixture.say(agentId, '!call Lookup {} => found\n!say Hello, Ada.')
  // A null conversationId opens a new chat beside the main one, and its id is needed later to
  // compare the words.
  const { chat } = await fixture.say(agentId, '!say Named.', { conversationId: null })
  const shared = await rest.repositories.create('past chats')
  // One letter but two bytes in UTF-8, so the size of 2 in the receipt shows that bytes were
  // counted and kept.
  await rest.repositories.createFile(shared.id, 'history/a.md', 'Ä')
  await rest.repositories.attach(agentId, shared.id, 'read')
  return { ...fixture, cloud, rest, agentId, chat, shared }
}

test('onto Ruror Oviva the main chat, the memory and a shared repository come back', async () => {
  const fixture = await onCloud()
  const { agentId, wordsIn, fences, shared } = fixture
  const { result, copy, receipt } = await fixture.restore(await fixture.backUp(agentId))
  expect(result).toMatchObject({ contextCoverage: 'cloud-main-only', gitAncestry: 'restored' })
  expect(receipt.capabilities).toEqual([])
  // Repositories are added to the mappings after the companion and its chats, so the last mapping
  // is the shared one.
  expect(result.mappings.at(-1)).toMatchObject({ kind: 'repository', originalId: shared.id, permissions: 'read' })
  expect(receipt.artifacts.filter(({ path }) => path.endsWith('/files/history/a.md'))).toMatchObject([{ size: 2 }])
  // The copy is locked until someone opens it, while the source must stay usable throughout.
  expect([fences.isAgentRecoveryFenced(copy), fences.isAgentRecoveryFenced(agentId)]).toEqual([true, false])
  expect(await wordsIn(`main:${copy}`)).toEqual(await wordsIn(`main:${agentId}`))

  // A fenced copy takes no messages, so it has to be opened before anything is said to it.
  await fixture.openByHand(receipt.id)
  await fixture.say(copy, '!say Still here.')
  expect((await wordsIn(`main:${copy}`)).at(-1)).toContain('Still here.')
})

test('a service without exports takes the memory alone, and a lost answer keeps the backup protected', async () => {
  const fixture = await onCloud()
  const { cloud, agentId, store } = fixture
  // The export has to fail however often it is asked for, or a later try would bring the chats
  // after all.
  cloud.fail(
    'GET /v1/agents/*/export',
    { status: 404, detail: `Cannot GET /v1/agents/${agentId}/export` },
    Number.POSITIVE_INFINITY,
  )
  const snapshot = await fixture.backUp(agentId)

  // This failure strikes once: the request arrives but its answer is lost. The restore further
  // down goes through.
  cloud.fail('POST /v1/agents', 'drop reply')
  const lost = await fixture.restoreBackupCopy((await fixture.preview(snapshot)).token)
  // Whether a companion was made can't be told here, so the result says so and the pin goes on
  // protecting the backup.
  expect(lost).toMatchObject({ ok: false, allocationUnknown: true, error: expect.stringContaining('outcome unknown') })
  expect(store.pins()).toMatchObject([{ id: lost.pinId }])

  const { result, receipt } = await fixture.restore(snapshot)
  expect(result.contextCoverage).toBe('archive-only')
  await fixture.openByHand(receipt.id)
})

test('onto this computer its chats are converted, and go on there', async () => {
  const fixture = await onCloud()
  const { agentId, chat, wordsIn, nativeStore, settings, live } = fixture
  // Read before the switch of the backend, main chat first, which is the order in which the copy's
  // chats are compared below.
  const before = [await wordsIn(`main:${agentId}`), await wordsIn(chat.id)]
  const snapshot = await fixture.backUp(agentId)
  // Previewed while the service is still the destination, so that the switch to this computer
  // makes this token outdated.
  const stale = await fixture.preview(snapshot)
  settings.updateSettings({ backend: 'local' })
  await live.connection.disconnect()
  await expect(fixture.restoreBackupCopy(stale.token)).rejects.toThrow(
    'The recovery destination or backup folder changed.',
  )

  const { plan, result, copy, receipt } = await fixture.restore(snapshot)
  expect(plan.conversion).toMatchObject({ chats: 2, unconvertedTotal: 0, diagnostics: [] })
  // The entries left out come from the checks, before the copy takes anything. "carry" stands
  // there because these chats have to be converted.
  expect(fixture.steps().slice(2)).toEqual(['restore memory', 'restore carry', 'restore save', 'restore verify'])
  expect(receipt).toMatchObject({ contextCoverage: 'translated-native', capabilities: ['manual'] })
  const records = join(nativeStore, '..', 'tallowmere-recovery', copy)
  // The staging folder was in here too during the conversion, so this list also proves that it was
  // removed.
  expect(readdirSync(records)).toEqual(['cloud-placements.jsonl', 'conversion-report.json'])
  const { summary } = JSON.parse(readFileSync(join(records, 'conversion-report.json'), 'utf8'))
  expect(summary.messages).toBe(plan.conversion!.messages)

  // Read from the parent of the newest commit, so the file has to be in the repository's history
  // and not just in its folder.
  const repository = join(nativeStore, 'memfs', copy, 'recovered-repositories', result.mappings.at(-1)!.destinationId)
  expect(gitIn(repository, 'show', 'HEAD^:history/a.md')).toBe('Ä')

  const chats = await fixture.conversations.listConversations(copy)
  expect(await Promise.all(chats.map(({ id }) => wordsIn(id)))).toEqual(before)
  await fixture.openByHand(receipt.id)
  await fixture.say(copy, '!say At home.')
  expect((await wordsIn(`main:${copy}`)).at(-1)).toContain('At home.')
})
