// What happens seldom, and touches everything: a restored copy takes a companion's place, for a while or for good, the
// history of another service is imported, another account is signed in.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Companion } from '../../e2e/fixture/lived-in-steps.ts'
import { chatGptConversation } from '../../main/memory/history-import/fixture/exports.ts'
import { backUp, whyNoChats, writeToBot } from './habits.ts'
import { type Chance, firstLine, type Household } from './household.ts'
import { marksIn } from './ledger.ts'
import type { Account } from './sign-in.ts'

const LONG_MS = 240_000
/** Until then whatever was planned for the companion before has come. */
const REST_MS = 25_000
const ACCOUNTS = ['Juniper', 'Sorrel']

export function greatChanges(household: Household, account: Account): Promise<void>[] {
  let signIns = 0
  return [
    household.keepDoing('handover', 40, chance => standIn(household, chance)),
    household.keepDoing('import', 40, chance => importHistory(household, chance.oneOf(household.reachable))),
    household.keepDoing('account', 90, async () => {
      if (household.isOpen) await changeAccount(household, account, ACCOUNTS[signIns++ % 2]!)
    }),
  ]
}

/** Goes on trying, also over a new start of the application: much is refused while something else goes on. */
async function insist<Result>(household: Household, what: string, act: () => Promise<Result>): Promise<Result> {
  const end = Date.now() + LONG_MS
  for (;;) {
    try {
      return await act()
    } catch (failure) {
      household.ledger.write('refused', { wanted: what, why: firstLine(failure) })
      if (Date.now() < end) await wait(1500)
      else throw new Error(`For minutes ${what} was refused: ${firstLine(failure)}`)
    }
  }
}

/** The companions of the household live on this computer, whoever is signed in. */
async function changeAccount(household: Household, account: Account, name: string): Promise<void> {
  const { ask } = household.profile
  try {
    await ask.signOutOfLetta()
    await account.signIn(household, name)
  } finally {
    await insist(household, 'the way back to this computer', () => ask.updateSettings({ backend: 'local' })).catch(
      household.blame,
    )
  }
}

async function importHistory({ profile, ledger, isOpen }: Household, { id }: Companion): Promise<void> {
  if (!isOpen) return
  const { application, ask } = profile
  const mark = ledger.add('import', id)
  const file = join(application.folder, 'export.json')
  const conversation = chatGptConversation(crypto.randomUUID(), 'Bees', [`Where does ${mark} begin?`, 'At the hive.'])
  writeFileSync(file, JSON.stringify([conversation]))
  await application.controls.send({ command: 'answer', paths: [file] })
  const preview = await ask.chooseHistoryImport(id)
  await ask.runHistoryImport(preview!.token, { personName: 'Robin' })
  ledger.confirm(mark)
}

/**
 * Nobody turns to the companion until the copy has been made. Then either its bot is written to, and the copy stays in
 * its place, or everything is given back. Whatever is killed meanwhile, one of the two has the duties in the end.
 */
async function standIn(household: Household, chance: Chance): Promise<void> {
  if (!household.isOpen) return
  const { companions } = household.profile
  const [key, kind] = chance.oneOf([['wren', 'telegram'] as const, ['ada', 'discord'] as const])
  const companion = companions[key]
  const isForGood = chance.oneOf([true, false])
  household.resting = companion
  let writing: NodeJS.Timeout | undefined
  try {
    await wait(REST_MS)
    const takeOver = await prepareCopy(household, companion)
    if (isForGood) writing = setInterval(() => writeToBot(household, kind), 3000)
    await takeOver().catch(failure => household.ledger.count('handovers cut off', { why: firstLine(failure) }))
    const copy = await insist(household, `an end of ${companion.name}'s handover`, () =>
      bringToEnd(household, companion, isForGood),
    )
    if (copy) companions[key] = await adopt(household, companion, copy)
  } catch (failure) {
    household.blame(failure)
  } finally {
    clearInterval(writing)
    await insist(household, 'the end of other copies', () => removeCopies(household)).catch(household.blame)
    household.resting = null
  }
}

async function prepareCopy(household: Household, { id, name }: Companion): Promise<() => Promise<void>> {
  const { ask } = household.profile
  return insist(household, `a copy of ${name}`, async () => {
    const backup = await backUp(household, id)
    if (whyNoChats(backup)) throw new Error(whyNoChats(backup))
    const plan = await ask.previewBackupRestore(id, backup.id)
    if (plan.contextCoverage !== 'native-all-conversations') throw new Error('The copy would go to an account.')
    const { receiptId, error } = await ask.restoreBackupCopy(plan.token)
    if (!receiptId) throw new Error(error)
    const { token } = await ask.previewRecoveryHandover(receiptId)
    return async () => {
      const { state, blockers } = await ask.confirmRecoveryHandover(token, ['manual', 'schedules', 'channels'])
      if (state !== 'active') throw new Error(`${state}: ${blockers.join(' ')}`)
      household.ledger.count('copies that took over')
    }
  })
}

/** Gives the copy that stays; null when the companion has its duties. */
async function bringToEnd(household: Household, { id }: Companion, isForGood: boolean): Promise<string | null> {
  const { ask } = household.profile
  const copies = await ask.listRecoveryCopies()
  const open = copies.find(({ sourceAgentId, handoverId }) => sourceAgentId === id && handoverId !== null)
  if (!open) return null
  if (open.handoverState === 'active' && isForGood) return open.targetAgentId
  try {
    const { state, blockers } = await ask.rollbackRecoveryHandover(open.handoverId!)
    if (state !== 'rolled-back') throw new Error(`${state}: ${blockers.join(' ')}`)
    household.ledger.count('companions that have their place back')
    return null
  } catch (failure) {
    // Somebody has spoken with the copy already, so it stays.
    if (!firstLine(failure).includes('new user data')) throw failure
    if (open.handoverState !== 'active') await ask.resumeRecoveryHandover(open.handoverId!)
    return open.targetAgentId
  }
}

async function adopt(household: Household, former: Companion, id: string): Promise<Companion> {
  const { ask } = household.profile
  const chats = await insist(household, "the copy's chats", () => ask.listConversations(id))
  // Nobody writes to it any more, so what came back to its field, or waits in its queue, ends with it.
  const unsent = marksIn((await ask.readUnsentWords()) ?? '')
  const { entries } = household.ledger
  household.ledger.excuse(
    'unsent when its companion was deleted',
    unsent.filter(mark => entries.get(mark)?.agentId === former.id),
  )
  // While it exists, no other companion can be handed over.
  await insist(household, "the former companion's end", async () => {
    if ((await ask.listAgents()).some(agent => agent.id === former.id)) await ask.deleteAgent(former.id)
  })
  // Like every new companion, it sees the calendar once the person allows it.
  await insist(household, 'the calendar for a copy', () => ask.setCalendarAccess(id, true))
  household.ledger.count('copies that stayed')
  household.former.push(former)
  const ownChat = chats.find(({ title }) => title === former.ownChatTitle)!.id
  return { ...former, id, name: `${former.name} (recovery copy)`, mainChat: `main:${id}`, ownChat }
}

/** Those that nobody needs any more are called as the one that stayed. */
async function removeCopies({ profile }: Household): Promise<void> {
  const inUse = new Set(Object.values(profile.companions).map(({ id }) => id))
  for (const { id, name } of await profile.ask.listAgents()) {
    if (name.endsWith('(recovery copy)') && !inUse.has(id)) await profile.ask.deleteAgent(id)
  }
}
