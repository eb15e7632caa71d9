// After the last kill: everything gets time to arrive, and then all that the profile holds is read.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ChatRow } from '../../bridge/records/chat.ts'
import type { BackupInfo } from '../../bridge/requests/backups.ts'
import { Application } from '../../e2e/fixture/application.ts'
import { requestsOf } from '../../e2e/fixture/lived-in-profile.ts'
import type { Profile } from '../../e2e/fixture/lived-in-steps.ts'
import { backUp, whyNoChats, writeToBot } from './habits.ts'
import { firstLine, type Household } from './household.ts'
import { answerTo, marksIn } from './ledger.ts'
import { openChat, tendChat, write } from './person.ts'
import { summarisedRows } from './summarised.ts'

/** The longest wait before a program or a message is tried again is a minute; a reminder's can be two. */
const SETTLE_MS = 150_000

/** Goes on looking until it is so; when it never is, that is a fault. */
async function until({ ledger }: Household, what: string, isSo: () => Promise<boolean>): Promise<void> {
  let last = ''
  for (const end = Date.now() + SETTLE_MS; Date.now() < end; await wait(500)) {
    try {
      if (await isSo()) return
    } catch (failure) {
      last = ` (${firstLine(failure)})`
    }
  }
  ledger.fault(`Afterwards it never came true that ${what}${last}.`)
}

/** Every chat is emptied of what waits and answers once more, and so does each bot. */
export async function settle(household: Household): Promise<void> {
  const { profile, ledger } = household
  // The last reminders and schedules: some of these wait in their chat for a permission.
  await wait(20_000)
  // Handovers were given back without the window's own buttons, after which it would read its companions anew.
  await profile.application.page.reload()
  for (const companion of Object.values(profile.companions)) {
    for (const isMain of [true, false]) {
      let last: string | undefined
      await until(household, `${companion.name}'s ${isMain ? 'main' : 'own'} chat answers`, async () => {
        await openChat(household, companion, isMain)
        if (await tendChat(household)) return false
        last ??= await write(household, companion, '')
        return ledger.entries.get(last)!.confirmedAt !== undefined
      })
    }
  }
  for (const kind of ['telegram', 'discord'] as const) {
    const answer = answerTo(writeToBot(household, kind))
    await until(household, `the bot on ${kind} answers`, async () =>
      profile.servers[kind].sent.some(({ text }) => text === answer),
    )
  }
  await profile.application.controls.send({ command: 'resume' })
  await wait(5000)
  await household.collectNotifications()
}

/** So that every soak has a companion whose last backup met a reply: it waits for its end. */
export async function backUpDuringReply(household: Household): Promise<void> {
  const { profile, ledger } = household
  const { wren } = profile.companions
  await openChat(household, wren, false)
  const mark = await write(household, wren, '!pause 10000')
  await until(household, 'a long reply begins', async () => ledger.entries.get(mark)!.confirmedAt !== undefined)
  const note = whyNoChats(await backUp(household, wren.id))
  if (note) ledger.fault(`A backup didn't wait for a reply: ${note}`)
  ledger.count('backups that waited for a reply')
  await until(household, 'a long reply ends', async () => !(await tendChat(household)))
}

/** Of all chats of a companion. */
export async function rowsOf(application: Application, agentId: string): Promise<ChatRow[]> {
  const ask = requestsOf(application)
  const rows = summarisedRows(application.userData, agentId)
  for (const { id } of await ask.listConversations(agentId)) {
    let page = await ask.loadHistory(id, 500)
    rows.push(...page.rows)
    while (page.hasMore) {
      page = await ask.loadHistory(id, 500, { before: page.nextBefore! })
      rows.push(...page.rows)
    }
  }
  return rows
}

export const marksSent = (rows: ChatRow[]) => rows.flatMap(row => (row.kind === 'user' ? marksIn(row.text) : []))

export const marksInMemory = async (ask: Profile['ask'], agentId: string) =>
  (await ask.listMemory(agentId)).files.flatMap(({ content }) => [...new Set(marksIn(content))])

/**
 * On a new computer, with the folder, its recovery code and the provider's key; gives the marks that came back. Each
 * companion's last backup is restored, and where that says that it brings no chats, the last one that does as well.
 */
export async function restoreElsewhere(household: Household): Promise<Map<string, string[]>> {
  const { profile, ledger } = household
  const restored = new Map<string, string[]>()
  const application = new Application()
  const ask = requestsOf(application)

  async function restore(backup: BackupInfo | undefined): Promise<string> {
    if (!backup) throw new Error('There is none that brings the chats back.')
    const { token, blockers, contextCoverage } = await ask.previewBackupRestore(backup.agentId, backup.id)
    if (blockers.length > 0) throw new Error(blockers.join(' '))
    if (contextCoverage !== (whyNoChats(backup) ? 'archive-only' : 'native-all-conversations')) {
      throw new Error(`Its preview says "${contextCoverage}", against its notes.`)
    }
    const { ok, error, destinationAgentId } = await ask.restoreBackupCopy(token)
    if (!ok) throw new Error(error)
    return destinationAgentId!
  }

  try {
    await application.start()
    // A backup holds no keys, and a copy isn't made with a model that the computer doesn't know.
    const fields = { baseUrl: profile.servers.modelsUrl, apiKey: profile.servers.secrets.providerKey }
    await ask.connectProvider({ providerId: 'openai-compatible', fields })
    await application.controls.send({ command: 'answer', paths: [profile.backupFolder] })
    await ask.chooseBackupFolder()
    await ask.unlockBackupFolder(profile.recoveryCode)
    for (const { id, name } of [...Object.values(profile.companions), ...household.former]) {
      try {
        const backups = (await ask.listBackups(id)).toSorted((a, b) => Date.parse(b.at) - Date.parse(a.at))
        const withChats = backups.find(backup => !whyNoChats(backup))
        const copy = await restore(backups[0])
        const chats = withChats === backups[0] ? copy : await restore(withChats)
        if (chats !== copy) ledger.count('earlier backups restored for the chats')
        restored.set(id, [...marksSent(await rowsOf(application, chats)), ...(await marksInMemory(ask, copy))])
      } catch (failure) {
        ledger.fault(`${name}'s last backup doesn't restore: ${firstLine(failure)}`)
      }
    }
  } finally {
    await application.end()
  }
  return restored
}

/** As it is, as the browser stores texts, in an address, and in base64, which hides nothing. */
const formsOf = (secret: string) => [
  Buffer.from(secret),
  Buffer.from(secret, 'utf16le'),
  Buffer.from(encodeURIComponent(secret)),
  Buffer.from(Buffer.from(secret).toString('base64').slice(0, -4)),
]

/** Reads every file below the folder. */
export function searchForSecrets(folder: string, secrets: Record<string, string>) {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  const found = files.flatMap(({ parentPath, name }) => {
    const path = join(parentPath, name)
    const content = readFileSync(path)
    return Object.entries(secrets)
      .filter(([, secret]) => formsOf(secret).some(form => content.includes(form)))
      .map(([what]) => `${what} in ${path}`)
  })
  return { secrets: Object.keys(secrets).length, files: files.length, found }
}
