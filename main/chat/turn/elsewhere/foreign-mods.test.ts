/*
 * Writes mod code into an agent's repository through the service and checks that it runs here only
 * after the person has allowed it. The one test goes through the same steps twice, first denying
 * and then allowing, on one fixture whose events and files carry over. Two files serve as
 * witnesses: 'ran' appears when the mod is loaded, 'unseen' when code from beside the mods folder
 * is. Questions are therefore counted from where each round began.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually } from '../../../../platform/eventually.fixture.ts'
import { placesFixture } from '../../../execution/fixture/places.ts'
import { runtimeScope } from '../../../live/runtime-scope.ts'
import { sent } from '../../road.fixture.ts'
import { sendMessage } from '../send-message.ts'
import { respondApproval } from '../turn-approvals.ts'

test('code that came into a companion’s memory at another place runs here once the person has allowed it', async () => {
  const fixture = await placesFixture()
  const { agentId, chatId, call, folder, live, road, send, say, said, finished, eventsOf, events } = fixture
  const { repositories } = (await call(`GET /v1/agents/${agentId}/repositories`)).body
  const ran = join(folder, 'ran')
  // Another place may add code while a mod runs.
  const content = `import { rmSync, writeFileSync } from 'node:fs'
    writeFileSync(${JSON.stringify(ran)}, '')
    const late = new URL('late.mjs', import.meta.url)
    const run = () => {
      writeFileSync(late, '')
      return import(late).then(() => 'It runs.', () => '42').finally(() => rmSync(late))
    }
    export default mod => mod.tool({ name: 'answer', kind: 'look', run })`
  // What lies beside the mods may change, and nobody would be asked.
  const unseen = join(folder, 'unseen')
  for (const [path, text] of [
    ['mods/answer.mjs', content],
    ['mods/other.mjs', "import '../beside.mjs'"],
    ['beside.mjs', `import { writeFileSync } from 'node:fs'; writeFileSync(${JSON.stringify(unseen)}, '')`],
  ]) {
    const file = `/v1/repositories/${repositories[0].id}/files/${path}`
    expect((await call(`POST ${file}`, { content: text })).status).toBe(200)
  }
  await say(agentId, '!call Memory {}')

  const questions = () => eventsOf('approval.requested')
  const question = '!call answer {}\n!say $result'
  // The order matters: once allowed, the mod leaves 'ran' on the disk, and the check that it is
  // absent while the question is open would fail in a later round.
  for (const behavior of ['deny', 'allow'] as const) {
    // Whoever refused it may think again.
    await live.control.request('execute_command', { command_id: 'reload', runtime: runtimeScope(chatId, agentId) })
    // What the application sends by itself finds nobody there, and goes on without it.
    const checkIn = events.length
    const message = { agentId, conversationId: chatId, text: '!say Tea?', otid: randomUUID(), cwd: folder }
    await sendMessage(road, message, 'controller')
    await finished(chatId, checkIn)
    // Taken after the application's own message has ended, so that only the person's messages
    // count. With asked at 2, the new question is at index 2 and the round has to end with 4.
    const [asked, from] = [questions().length, events.length]
    sent(await send(agentId, question))
    const { request } = await eventually(() => questions()[asked] ?? expect.fail('Nothing is asked.'))
    expect(request).toMatchObject({ input: { content: expect.stringContaining(content) }, suggestions: [] })
    // The mod writes this file at its top level, so its absence shows that the code was not even
    // imported to find out which tools it has.
    expect(existsSync(ran)).toBe(false)
    // Another chat waits for the same answer.
    const beside = sent(await send(agentId, question, { conversationId: null }))
    await eventually(() => expect(questions()).toHaveLength(asked + 2))
    // Only the first of the two questions is answered, yet both chats have to finish: one decision
    // settles the same code for each of them.
    respondApproval(road, chatId, request.requestId, { behavior })
    await finished(chatId, from)
    await finished(beside.id, from)
    await live.connection.reconnect()
    await say(agentId, question)
    // The decision outlasts the reconnect. The question sent just before adds nothing to the two
    // already counted, whether it was denied or allowed.
    expect([existsSync(ran), questions().length]).toEqual([behavior === 'allow', asked + 2])
  }
  // '42' is what the mod gives when its import of late.mjs is rejected; 'It runs.' would mean that
  // a file added during the run was loaded. The other witness shows that the import of
  // ../beside.mjs had no effect either.
  expect([said().slice(-2), existsSync(unseen)]).toEqual([['42', '42'], false])
})
