/*
 * Follows one companion through a reply that fails, a restart, a reminder that sets off a reply by
 * itself, and a restored backup. A played model server and a played tool server stand in for the
 * outside world, and the model server records each chat request. The application is set up through
 * `bridge` calls in the page, then closed so that its calendar file can be changed, and started
 * hidden. The requests, the notifications and the chat history are then compared.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { DEFAULT_FOLLOWUP_POLICY } from '../bridge/records/followups.ts'
import { answerAsToolServer } from '../main/connectors/fixture/played-servers.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { serveOnLoopback } from '../platform/loopback.fixture.ts'
import { startModelServer } from '../platform/model-server.fixture.ts'
import { Application } from './fixture/application.ts'

/** A tool of each room that lends some. */
const LENT = [
  'list_relevant_followups',
  expect.stringContaining('sunrise'),
  'get_weather',
  'obsidian_search',
  'calendar_list',
  'generate_image',
  'set_my_picture',
  'ask_user_question',
]

test('every room has its part in a reply that nobody asked for, and one that never came is told of after a restart', async () => {
  // Only a request whose last message carries the reminder's mark gets words. "Hello?" gets an
  // empty answer, which is how the reply that never came is brought about.
  const models = await startModelServer(({ messages }) =>
    JSON.stringify(messages.at(-1)).includes('TALLOWMERE_CALENDAR_REMINDER') ? 'The **ferry** leaves soon.' : '',
  )
  const almanac = await serveOnLoopback((...call) => answerAsToolServer({ sunrise: () => 'At 8:14.' }, ...call))
  const application = await Application.start()
  const [vault, backups] = [join(application.folder, 'Notes'), join(application.folder, 'Backups')]
  mkdirSync(vault)
  const places = { baseUrl: models.url, url: `${almanac.url}/mcp`, vault, policy: DEFAULT_FOLLOWUP_POLICY }
  const wren = await application.page.evaluate(async ({ baseUrl, url, vault, policy }) => {
    await bridge.connectProvider({ providerId: 'openai-compatible', fields: { baseUrl } })
    const { id } = await bridge.createAgent({ name: 'Wren', model: 'openai-compatible/large' })
    await bridge.updateSettings({ obsidianVault: vault, imageEngine: 'codex' })
    await bridge.saveConnector({ name: 'Almanac', kind: 'url', url, agentIds: [id] })
    await bridge.saveFollowupPolicy(id, `main:${id}`, { ...policy, enabled: true })
    await bridge.setCalendarAccess(id, true)
    // The event starts in 55 minutes with a reminder one minute before, so nothing falls due while
    // the test is still setting up.
    const start = new Date(Date.now() + 55 * 60_000).toISOString()
    await bridge.saveCalendarEvent({ title: 'Ferry', start, reminderMinutes: 1, remindAgentId: id })
    await bridge.sendMessage({ agentId: id, conversationId: `main:${id}`, text: 'Hello?', otid: 'hello', cwd: '' })
    return id
  }, places)
  // Throws while a reply is still running, so within `eventually` it also serves to wait for the
  // end of that reply.
  const rows = async (agentId = wren) => {
    const page = await application.page.evaluate(id => bridge.loadHistory(`main:${id}`, 10), agentId)
    expect(page.running).toBe(false)
    return page.rows
  }
  await eventually(rows)
  expect(await application.quit()).toBe(0)

  // The reminder falls due while the application is closed, and is the first thing that it does at login.
  const calendar = join(application.userData, 'calendar.json')
  // With 60 minutes of notice for an event less than 55 minutes away, the reminder is already
  // overdue at the next start. `\b` keeps a number such as 10 from matching, and the captured name
  // keeps the spacing of the file.
  writeFileSync(
    calendar,
    readFileSync(calendar, 'utf8').replace(/("reminderMinutes": ?)1\b/, (_, name) => `${name}60`),
  )
  await application.start(['--hidden'])
  // Kept outside the repeated step, so notes gathered in an earlier try still count. The exact
  // comparison also fails on a notification that comes twice.
  const told: string[] = []
  await eventually(async () => {
    for (const note of await application.controls.noted()) {
      if (note.kind === 'notification') told.push(`${note.title}: ${note.body}`)
    }
    expect(told).toEqual([expect.stringContaining('Ferry: '), 'Wren replied: The ferry leaves soon.'])
  })
  const offered = models.asked.at(-1)!.tools!.map(tool => tool.function.name)
  expect(offered).toEqual(expect.arrayContaining(LENT))
  const chat = [
    { kind: 'user', text: 'Hello?' },
    { kind: 'assistant', text: '*(No answer came.)*' },
    { kind: 'user', source: 'controller' },
    { kind: 'assistant', text: 'The **ferry** leaves soon.' },
  ]
  expect(await rows()).toMatchObject(chat)
  // The chat shows the person that no answer came, but the model isn't sent that line as if it had
  // said it.
  expect(JSON.stringify(models.asked.at(-1)!.messages)).not.toContain('No answer came')

  // Such a chat comes back from its backup as it was.
  await application.controls.send({ command: 'answer', paths: [backups] })
  const restored = await application.page.evaluate(async id => {
    await bridge.chooseBackupFolder()
    await bridge.backUpNow(id)
    const [snapshot] = await bridge.listBackups(id)
    return bridge.restoreBackupCopy((await bridge.previewBackupRestore(id, snapshot!.id)).token)
  }, wren)
  expect(restored.error).toBeUndefined()
  // The copy is an agent with an id of its own, so its main chat is read under that id.
  expect(await rows(restored.destinationAgentId!)).toMatchObject(chat)
  expect(await application.quit()).toBe(0)
})
