/*
 * Checks how companions are made, changed, listed, given models and deleted, by driving
 * `Companions` and its neighbours against a running runtime. `companionsFixture` supplies two
 * arrays that the tests share with it: `models`, which a test fills to say what is connected, and
 * `stopped`, which records the chats that were told to stop. The first test runs once per backend;
 * the others use the local one. Where a creation outlasts its answer, a manual clock sets the
 * pace, so each wait must have begun before the test moves the time on.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { LettaConnectionError } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import type { ModelSummary } from '../../bridge/records/agents.ts'
import { BACKENDS } from '../../bridge/records/settings.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { MemoryFiles } from '../memory/memory-files.ts'
import { modelServer } from '../providers/providers.fixture.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { backendFixture } from './backend.fixture.ts'
import { Companions } from './companions.ts'
import { listAgents } from './list-agents.ts'
import { removeLocalAgentFiles } from './local-agent-files.ts'
import { adoptConnectedModels, awaitFirstModel } from './local-models.ts'

// Vitest runs the function returned here after each test. It also undoes the spies that the tests
// place on clients.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  return () => void vi.restoreAllMocks()
})

/**
 * The ids come from the part after the slash: `modelOf('built-in/companion', 'high')` has the id
 * `companion-id` and a reasoning choice `companion-high`. Tests choose a model by such an id or by
 * its handle.
 */
const modelOf = (handle: string, ...efforts: string[]): ModelSummary => ({
  id: `${handle.split('/')[1]}-id`,
  handle,
  label: handle,
  reasoning: efforts.map(effort => ({ id: `${handle.split('/')[1]}-${effort}`, effort })),
  source: { kind: 'key', label: '' },
})

/**
 * `listModels` hands out the same array on each call, so models that a test adds later count from
 * the next look on. It starts empty, which means that no model is connected.
 */
async function companionsFixture(...options: Parameters<typeof backendFixture>) {
  const fixture = await backendFixture(...options)
  const models: ModelSummary[] = []
  const stopped: string[] = []
  const companions = new Companions(fixture.live, {
    runtimeHome: () => fixture.program.effectiveRuntimeHome(),
    stopBeforeRemoval: async chatId => void stopped.push(chatId),
    stopBotsForAgent: async () => ({ failed: [] }),
    listModels: async () => models,
    // Writes through the fixture's own runtime, so a refusal by its memory rules is a real one.
    writeMemoryFile: (...file) => new MemoryFiles(fixture.live.control).writeMemoryFile(...file),
  })
  return { ...fixture, companions, models, stopped }
}

/** Puts companions into the runtime's store, as an earlier start left them. */
function plantCompanions(program: LettaProgram, count: number): void {
  // Both callers do this before they ask for a client. Folder and file names have to match what
  // the local backend itself uses, or it wouldn't find the records.
  const folder = join(program.effectiveRuntimeHome(), '.letta/lc-local-backend/agents')
  mkdirSync(folder, { recursive: true })
  for (let number = 0; number < count; number++) {
    const id = `agent-local-${number}`
    const agent = { id, name: `${number}`, system: '', tags: [], model: 'built-in/companion', model_settings: {} }
    writeFileSync(join(folder, `${Buffer.from(id).toString('base64url')}.json`), JSON.stringify(agent))
  }
}

test.each(BACKENDS)('a companion is made, changed and deleted (%s)', async backend => {
  const { live, settings, companions, stopped, newChat } = await companionsFixture(backend)
  // The name is trimmed to 'Ana', while the system prompt keeps its spaces, as the check of
  // `system` below shows.
  const made = await companions.createAgent({
    name: '  Ana ',
    model: 'built-in/companion',
    systemPrompt: ' Be kind. ',
    coreMemory: [{ label: 'human', value: 'Likes tea', description: 'The person' }],
    memory: [{ path: 'garden.md', content: '---\nname: garden\ndescription: Plants\n---\nRoses\n' }],
  })
  expect(made).toMatchObject({ name: 'Ana', model: 'built-in/companion' })
  expect(settings.getSettings().agentId).toBe(made.id)
  expect(await listAgents(live)).toEqual([made])
  expect((await companions.getAgent(made.id)).system).toBe(' Be kind. ')
  // Read back from the runtime, which shows that the first memory file reached it.
  const { content } = await live.control.request('read_memory_file', { agent_id: made.id, path: 'garden.md' })
  expect(content).toContain('Roses')

  // A name or description isn't part of what makes the context revision move; the change of the
  // system prompt and limit further down is. A blank name leaves the old one in place.
  const revision = live.contextRevision(made.id)
  expect(await companions.updateAgent(made.id, { name: ' ', description: ' A friend ' })).toMatchObject({
    name: 'Ana',
    description: 'A friend',
  })
  expect(live.contextRevision(made.id)).toBe(revision)

  // A chat with no limit of its own, entered into the live state by hand, so that the new limit
  // and the deletion have a chat to act on.
  const chatId = await newChat(made.id)
  const chat = { id: chatId, agentId: made.id, contextWindowLimit: null }
  live.conversations.set(chatId, chat as never)
  // Figures that the update must replace: the 9 tokens become null, and the window of 1 becomes
  // 5000.
  live.usageByConversation.set(chatId, { contextTokens: 9, contextWindow: 1, promptTokens: 0, completionTokens: 0 })
  // An empty system prompt counts as a value and is stored, unlike the blank name above.
  await companions.updateAgent(made.id, { contextWindowLimit: 5000, system: '' })
  expect(live.usageByConversation.get(chatId)).toMatchObject({ contextTokens: null, contextWindow: 5000 })
  expect(live.contextRevision(made.id)).not.toBe(revision)
  expect(await companions.getAgent(made.id)).toMatchObject({ system: '', contextWindow: 5000 })

  expect(await companions.deleteAgent(made.id)).toBeUndefined()
  // The chat was stopped and forgotten, and the deleted companion is no longer the chosen one.
  expect([stopped, live.conversations.size, settings.getSettings().agentId]).toEqual([[chatId], 0, null])
  expect(await listAgents(live)).toEqual([])
})

test('helpers of turns are not listed, and a list of several pages is read to its end', async () => {
  const { live, program } = await companionsFixture()
  // With the two made below there are 102 companions; without the helper, 101 are listed. 'Last'
  // would be missing if reading ended with the first page.
  plantCompanions(program, 100)
  const client = await live.connection.ensureClient()
  // The tag is what marks it as a helper, not its name.
  await client.createAgent({ name: 'Helper', tags: ['role:subagent'] })
  await client.createAgent({ name: 'Last' })
  const names = (await listAgents(live)).map(({ name }) => name)
  expect([names.length, names.includes('Last'), names.includes('Helper')]).toEqual([101, true, false])
})

describe('a creation that takes longer than its answer is waited for', () => {
  // The text of an answer that came too late. When nothing turns up, the caller gets this same
  // error back.
  const LATE = 'Timed out waiting for agent_create_response'

  /** The older companion of the same name is beyond the first page; the new one comes when the test says so. */
  async function slowFixture() {
    const clock = new ManualClock()
    const fixture = await companionsFixture('local', { clock })
    plantCompanions(fixture.program, 100)
    const client = await fixture.live.connection.ensureClient()
    // Taken before the spy replaces the method, so the tests can still make companions in the
    // runtime while `createAgent` fails for the code under test.
    const create = client.createAgent.bind(client)
    const older = await create({ name: 'Ana', systemPrompt: 'The older one' })
    // The first look through all chats lists the companions too.
    await fixture.live.running.isAtWork()
    // Placed after that first look is over. A rejection set for one call then meets the listing of
    // the creation itself.
    const listing = vi.spyOn(client.agents, 'list')
    // Fails without making anything; whether a companion appears is left to each test.
    vi.spyOn(client, 'createAgent').mockRejectedValue(new Error(LATE))
    // Lets one round of waiting pass. The clock moves only once a wait of 5000 ms is pending:
    // moved earlier, it would miss the wait, and the creation would hang.
    const look = async () => {
      await eventually(() => expect(clock.waits).toEqual([5000]))
      clock.advance(5000)
    }
    return { ...fixture, clock, create, older, listing, look }
  }

  test('is found by its name, and an older companion of that name is never taken for it', async () => {
    const { companions, create, older, look, live } = await slowFixture()
    // Not awaited yet, because it can't finish until the clock is moved below.
    const making = companions.createAgent({
      name: 'Ana',
      memory: [{ path: 'new.md', content: '---\nname: new\ndescription: New\n---\n' }],
    })
    // Two rounds in which the older Ana is the only one of that name. If she were taken for the
    // new one, the creation would end here with her id.
    await look()
    await look()
    const newer = await create({ name: 'Ana' })
    await look()
    expect((await making).id).toBe(newer)
    // The first memory file must lie with the new companion and not with the older one, for whom
    // the runtime has to report it missing.
    const memoryOf = (agent_id: string) => live.control.request('read_memory_file', { agent_id, path: 'new.md' })
    await expect(memoryOf(older)).rejects.toThrow('File not found')
    await memoryOf(newer)
  })

  test('is found when the answer was lost with its connection, and fails at once when it was never made', async () => {
    const { companions, create, look, live } = await slowFixture()
    const client = await live.connection.ensureClient()
    const lost = new LettaConnectionError('The connection to Letta was lost.')
    // The companion is really made, and just the answer is lost.
    vi.spyOn(client, 'createAgent').mockImplementationOnce(async fields => {
      await create(fields)
      throw lost
    })
    const making = companions.createAgent({ name: 'Bo' })
    await look()
    expect((await making).name).toBe('Bo')
    // Exactly one, so the lost answer didn't lead to a second creation.
    expect((await listAgents(live)).filter(({ name }) => name === 'Bo')).toHaveLength(1)

    // This time nothing is made before the connection is lost.
    vi.spyOn(client, 'createAgent').mockRejectedValueOnce(lost)
    // The expectation is attached before the clock moves, so the rejection always has someone to
    // take it.
    const failing = expect(companions.createAgent({ name: 'Cy' })).rejects.toThrow('was lost')
    // One round is enough to give up here, whereas a late answer is waited for over 24 rounds in
    // the test below.
    await look()
    await failing
  })

  test('fails as it did when nothing appears, at once when nobody knows who was there before', async () => {
    const { companions, listing, look, clock, settings } = await slowFixture()
    // Without the list from before the creation, a new Ana couldn't be told from the older one. So
    // the error comes straight away, and no wait is ever begun.
    listing.mockRejectedValueOnce(new Error('No answer'))
    await expect(companions.createAgent({ name: 'Ana' })).rejects.toThrow(LATE)
    expect(clock.waits).toEqual([])

    const making = companions.createAgent({ name: 'Ana' })
    const outcome = expect(making).rejects.toThrow(LATE)
    // 24 rounds of 5000 ms are two minutes on the manual clock, after which the creation gives up.
    for (let count = 0; count < 24; count++) await look()
    await outcome
    // A failed creation leaves no companion chosen.
    expect(settings.getSettings().agentId).toBeNull()
  })
})

describe('a companion of this computer', () => {
  test('waits while there is only the built-in model, then gets the connected one that was used last', async () => {
    const { live, companions, models, settings, eventsOf } = await companionsFixture()
    await live.connection.ensureClient()
    // The provider is connected in the runtime itself, so that it accepts the `openai-compatible`
    // handles later on.
    const { baseUrl } = await modelServer()
    const connection = { target: 'local', provider_id: 'openai-compatible', fields: { baseUrl } }
    await live.control.request('connect_provider', connection)
    models.push(modelOf('built-in/companion'))
    // Made without naming a model, which puts it on the list of those that wait for one.
    const { id } = await companions.createAgent({ name: 'Ana' })
    const gone = (await companions.createAgent({ name: 'Bo' })).id
    expect(settings.agentsAwaitingModel()).toEqual([id, gone])
    // Deleted behind the back of `Companions`, so its id stays on the waiting list until models
    // are next handed out.
    await (await live.connection.ensureClient()).agents.delete(gone)

    // The built-in model alone doesn't end the waiting.
    await adoptConnectedModels(live, models, () => true)
    expect(settings.agentsAwaitingModel()).toEqual([id, gone])
    // The large model is listed first, but the small one was used last and is the one that gets
    // chosen.
    models.push(modelOf('openai-compatible/large'), modelOf('openai-compatible/small'))
    settings.noteLocalModel('openai-compatible/small')
    // A chat that is already loaded, without a model, to show that it learns of the new one too.
    live.conversations.set(mainChatId(id), { id: mainChatId(id), agentId: id, model: null } as never)
    await adoptConnectedModels(live, models, () => true)
    // The deleted companion is dropped from the list as well, and the single event below shows
    // that nothing was announced for it.
    expect(settings.agentsAwaitingModel()).toEqual([])
    expect(eventsOf('agent.updated')).toMatchObject([{ agent: { id, model: 'openai-compatible/small' } }])
    expect(live.conversations.get(mainChatId(id))?.model).toBe('openai-compatible/small')
  })

  test('has the built-in model until the first real one comes, and later only by choice', async () => {
    const { live, companions, models } = await companionsFixture()
    await live.connection.ensureClient()
    const { baseUrl } = await modelServer()
    await live.control.request('connect_provider', {
      target: 'local',
      provider_id: 'openai-compatible',
      fields: { baseUrl },
    })
    models.push(modelOf('built-in/companion'))
    const choice = { model: 'built-in/companion' }
    const [before, locked] = [
      await companions.createAgent({ name: 'Ana', ...choice }),
      await companions.createAgent({ name: 'Bo', ...choice }),
    ]
    // Marks the companions that exist now and have the built-in model. The one made after this
    // call isn't among them, so it keeps its model throughout.
    await awaitFirstModel(live)
    models.push(modelOf('openai-compatible/large'))
    const after = await companions.createAgent({ name: 'Cy', ...choice })
    // Asks the runtime for the three models, in the order before, locked, after.
    const having = async () =>
      Promise.all([before, locked, after].map(async ({ id }) => (await companions.getAgent(id)).model))
    // The last argument decides by id which companions may be changed now. The one held back keeps
    // its place and gets the model on the next call.
    await adoptConnectedModels(live, models, id => id !== locked.id)
    expect(await having()).toEqual(['openai-compatible/large', choice.model, choice.model])
    await adoptConnectedModels(live, models, () => true)
    expect(await having()).toEqual(['openai-compatible/large', 'openai-compatible/large', choice.model])
    // Choosing the built-in model again by hand must last, so the next round has to leave this
    // companion alone.
    await companions.updateAgent(before.id, choice)
    await adoptConnectedModels(live, models, () => true)
    expect((await having())[0]).toBe(choice.model)
  })

  test('takes only a connected model, with the reasoning effort that the choice names', async () => {
    const { companions, models, settings } = await companionsFixture()
    models.push(modelOf('built-in/companion', 'low', 'high'))
    // The id of a reasoning choice stands for both model and effort: `companion-high` becomes the
    // handle `built-in/companion` with the effort 'high'.
    const made = await companions.createAgent({ name: 'Ana', model: 'companion-high' })
    expect(made).toMatchObject({ model: 'built-in/companion', effort: 'high' })
    expect(settings.lastLocalModel()).toBe('built-in/companion')
    expect(await companions.updateAgent(made.id, { model: 'companion-low' })).toMatchObject({ effort: 'low' })
    // An unknown model refuses the whole change: the new name sent along with it isn't stored
    // either.
    await expect(companions.updateAgent(made.id, { name: 'Bo', model: 'unheard-of' })).rejects.toThrow(
      "That model isn't available on this computer right now.",
    )
    expect(await companions.getAgent(made.id)).toMatchObject({ name: 'Ana', effort: 'low' })
    // The same handle, now without reasoning choices; choosing it clears the stored effort.
    models[0] = modelOf('built-in/companion')
    expect(await companions.updateAgent(made.id, { model: 'built-in/companion' })).toMatchObject({ effort: null })
  })

  test('is made without a model that its runtime does not know, which is told, and waits for one', async () => {
    const { companions, settings } = await companionsFixture()
    // The list of models is empty here, so it is the runtime that turns the handle down. The blank
    // name becomes 'My agent'.
    const made = await companions.createAgent({ name: '', model: 'nobody/knows-it' })
    expect(made).toMatchObject({
      name: 'My agent',
      notice: expect.stringMatching(/^nobody\/knows-it wasn't accepted, so My agent was created without it/),
    })
    // The refused model isn't remembered as the one last used, so it won't be handed to others
    // that wait.
    expect([settings.agentsAwaitingModel(), settings.lastLocalModel()]).toEqual([[made.id], null])
  })

  test('stays when one of its first memory files is refused', async () => {
    const { live, companions } = await companionsFixture()
    // The runtime wants front matter at the top of a memory file and refuses this one. The
    // creation then rejects although the companion exists, which is why the message says so and
    // the list still has it.
    const memory = [{ path: 'bare.md', content: 'No front matter' }]
    await expect(companions.createAgent({ name: ' ', memory })).rejects.toThrow(
      /^The agent was created, but its memory file bare\.md couldn't be written: Letta's memory rules blocked this change\./,
    )
    expect(await listAgents(live)).toHaveLength(1)
  })

  test('takes its files along when it is deleted, of a link only the link', async () => {
    const { companions, program, folder } = await companionsFixture()
    const { id } = await companions.createAgent({ name: 'Ana', model: 'built-in/companion' })
    const elsewhere = join(folder, 'elsewhere')
    mkdirSync(elsewhere)
    writeFileSync(join(elsewhere, 'precious'), '')
    const records = join(program.effectiveRuntimeHome(), '.letta', 'tallowmere-recovery')
    mkdirSync(records)
    // A link under the companion's id, in the place where a folder of its own would lie.
    symlinkSync(elsewhere, join(records, id))
    expect(await companions.deleteAgent(id)).toBeUndefined()
    // `existsSync` follows links. As the target is still there, false for the link can only mean
    // that the link itself is gone.
    expect([existsSync(join(records, id)), existsSync(join(elsewhere, 'precious'))]).toEqual([false, true])
    // An id with path parts in it gives an empty list and no error.
    expect(await removeLocalAgentFiles('agent-/../../elsewhere', program.effectiveRuntimeHome())).toEqual([])
  })
})
