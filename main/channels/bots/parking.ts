// Before a gateway starts, the bots that mustn't answer here are switched off in its files. No bot's queue is taken for
// that: a change that holds one may be waiting for this very start.
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { CHANNEL_IDS } from '../../../bridge/records/channels.ts'
import { errorCode } from '../../../ground/error-code.ts'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { isPid, processExists } from '../../../ground/programs/process-tree.ts'
import { recordPath } from '../gateway/lease.ts'
import type { BotRecords } from './bot-records.ts'

const STALE_LOCK_MS = 60_000

/** For a file of the gateway's that the application replaces. */
export function replaceGatewayFile(path: string, content: object): void {
  const temporary = `${path}.tallowmere-${process.pid}-${randomUUID()}.tmp`
  writeFileAtomically(path, `${JSON.stringify(content, null, 2)}\n`, { temporary })
}

/** Gives the ids of the parked. `root` is null in the person's real Letta home, whose files are left alone. */
export function parkForeignBotsBeforeStart(root: string | null, records: BotRecords): string[] {
  if (root === null) return []
  return CHANNEL_IDS.flatMap(channel => {
    const path = join(root, channel, 'accounts.json')
    if (!existsSync(path)) return []
    const lock = `${path}.tallowmere-write-lock`
    takeAccountsLock(lock, channel)
    try {
      return parkIn(path, channel, records)
    } finally {
      rmSync(lock, { recursive: true, force: true })
    }
  })
}

function parkIn(path: string, channel: string, records: BotRecords): string[] {
  const file = readAccounts(path, channel)
  const current = records.connectionKey()
  const parked: string[] = []
  for (const entry of file.accounts) {
    const accountId = String(entry.account_id ?? entry.accountId ?? '')
    const record = accountId && entry.enabled === true ? records.get(accountId) : null
    if (!record) continue
    const { agentId, transfer, connection } = record
    if (!transfer && (connection === current || (!agentId && connection === null))) continue
    entry.enabled = false
    parked.push(accountId)
    // It still wants to run where it belongs.
    records.set(accountId, { ...record, wanted: Boolean(agentId) && !transfer })
  }
  if (parked.length === 0) return []
  replaceGatewayFile(path, file)
  const change = { changed: parked.length, before: { enabled: true }, after: { enabled: false } }
  console.log(
    `[channels:accounts] ${JSON.stringify({ pid: process.pid, reason: 'park-before-start', channel, ...change })}`,
  )
  return parked
}

function readAccounts(path: string, channel: string): { accounts: Record<string, unknown>[] } {
  try {
    const file = JSON.parse(readFileSync(path, 'utf8'))
    if (Array.isArray(file.accounts) && file.accounts.every(isRecord)) return file
  } catch {
    // The parser's words quote the file, which holds tokens.
  }
  throw new Error(`Cannot verify ${channel} accounts before gateway startup`)
}

function takeAccountsLock(lock: string, channel: string): void {
  let isOurs = false
  try {
    if (!created(lock)) takeOver(lock, channel)
    isOurs = true
    writeFileSync(recordPath(lock), JSON.stringify({ pid: process.pid, at: Date.now() }))
  } catch {
    if (isOurs) rmSync(lock, { recursive: true, force: true })
    throw new Error(`Cannot lock ${channel} accounts before gateway startup`)
  }
}

function created(lock: string): boolean {
  try {
    mkdirSync(lock)
    return true
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false
    throw error
  }
}

function takeOver(lock: string, channel: string): void {
  if (lockOwnerAlive(lock) || Date.now() - statSync(lock).mtimeMs < STALE_LOCK_MS) throw new Error('It is held.')
  const stale = `${lock}.stale.${randomUUID()}`
  renameSync(lock, stale)
  rmSync(stale, { recursive: true, force: true })
  mkdirSync(lock)
  console.warn(
    `[channels:accounts] cleared a ${channel} accounts lock left behind by a process that is no longer running`,
  )
}

function lockOwnerAlive(lock: string): boolean {
  try {
    const { pid } = JSON.parse(readFileSync(recordPath(lock), 'utf8'))
    return isPid(pid) && processExists(pid)
  } catch {
    return false
  }
}
