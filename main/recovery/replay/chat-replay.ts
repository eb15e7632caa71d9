// A diagnostic, asked for on the command line: restores one chat of a backup into a runtime and a home of its own, and
// logs each step. No companion is touched, and the copy gets neither a fence nor a receipt.
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createAgentClient } from '#letta-client'
import { isMainChatId } from '../../../bridge/chat/main-chat.ts'
import type { BackupStore } from '../../backup/store/backup-store.ts'
import { createLocalRestoreDestination } from '../local-copy/local-destination.ts'
import { configureNativeDiagnostics } from '../native/diagnostics.ts'
import { passingWork } from '../passing-work.ts'
import type { RestoreDestination } from '../restore/destination.ts'
import { executeRestore } from '../restore/execute-restore.ts'
import { previewRestoreAsync } from '../restore/offers.ts'
import { startRuntime } from './replay-runtime.ts'

const FLAG = '--tallowmere-replay-chat='

/**
 * The runtime and the store come as functions, so a start without the flag looks for neither.
 */
interface Needs {
  diagnosticsFolder: string
  resolveLettaCli(): string
  openStore(): BackupStore
}

interface Subject {
  agentId: string
  snapshotId: string
  conversationId: string
}

type Log = (step: string, fields: object) => void

/** Whether the arguments asked for one. The home stays, for somebody to look into. */
export async function runChatReplayFromArgv(needs: Needs, argv: readonly string[]): Promise<boolean> {
  const value = argv.find(argument => argument.startsWith(FLAG))?.slice(FLAG.length)
  if (value === undefined) return false
  // Parsed before anything is made, so a malformed value throws and leaves no folder behind.
  const subject = subjectOf(value)
  const { agentId, snapshotId, conversationId } = subject
  const folder = needs.diagnosticsFolder
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const home = passingWork.makeFolder('tallowmere-replay-')
  // Forgotten at once, so neither a later failure nor the cleanup at the quit removes it.
  passingWork.keepFolder(home)
  configureNativeDiagnostics({
    retainFailedStaging: true,
    onMismatch: mismatch =>
      writeFileSync(join(folder, `replay-mismatch-${Date.now()}.json`), JSON.stringify(mismatch, null, 2), {
        mode: 0o600,
      }),
  })
  const log: Log = (step, fields) => {
    // Replays share one file, and the chat's id in each line tells them apart.
    const line = JSON.stringify({ at: new Date().toISOString(), conversationId, step, ...fields })
    // The mode counts only when this call creates the file.
    appendFileSync(join(folder, 'replay.log'), `${line}\n`, { mode: 0o600 })
  }

  log('start', { agentId, snapshotId, home })
  const cliPath = needs.resolveLettaCli()
  // A failure up to here reaches the caller. From the `try` on it is logged instead.
  const runtime = await startRuntime(cliPath, home)
  const client = createAgentClient({ backend: 'remote', url: runtime.url, authToken: runtime.authToken })
  // Runs a second time in the `finally` when publishing has already stopped the runtime. A client
  // that fails to close doesn't keep the runtime from being stopped.
  async function stop(): Promise<void> {
    await client.close().catch(() => {})
    await runtime.stop()
  }
  try {
    // Publishing waits until client and runtime have stopped, and the runtime isn't started again
    // afterwards. The check for quiet passes at once, as the runtime is this replay's own.
    const destination = createLocalRestoreDestination({
      runtimeHome: home,
      storageDir: join(home, '.letta', 'lc-local-backend'),
      getLocalClient: async () => client,
      nativeRuntime: { cliPath, withStoppedRuntime: publish => stop().then(publish), assertQuiescent: async () => {} },
    })
    await replay(needs.openStore(), subject, destination, log, home)
  } catch (error) {
    log('failed', { error: (error as Error).message, home })
  } finally {
    await stop()
  }
  // Says that the flag was given, not that the restore succeeded.
  return true
}

function subjectOf(value: string): Subject {
  // `ana/s1/a/b` gives agent `ana`, snapshot `s1` and chat `a/b`: what follows the second slash is
  // joined again. With `ana/s1` the rest is empty and the value is refused.
  const [agentId = '', snapshotId = '', ...chat] = value.split('/')
  if (chat.length === 0) throw new Error('replay: expected <sourceAgentId>/<snapshotId>/<conversationId>')
  return { agentId, snapshotId, conversationId: chat.join('/') }
}

async function replay(store: BackupStore, subject: Subject, destination: RestoreDestination, log: Log, home: string) {
  // The restore works on a whole snapshot, so one chat is singled out by excluding the others.
  const excludeChats = await otherChats(store, subject)
  log('preview', { excludedChats: excludeChats.length })
  const choices = { fallbacks: true, excludeChats }
  const plan = await previewRestoreAsync(store, subject.agentId, subject.snapshotId, destination, undefined, choices)
  const { blockers, conversion } = plan
  log('previewed', { blockers, chats: conversion?.chats ?? null, excluded: conversion?.excludedChats.length ?? null })
  // Blockers end the replay without an error, and the `previewed` line that lists them is its
  // last.
  if (blockers.length > 0) return
  // A restore that reports failure without throwing is logged as `restored` with `ok` false. The
  // nulls keep their keys in the log, as JSON leaves out undefined values.
  const { ok, error = null, destinationAgentId = null } = await executeRestore(store, plan.token, destination)
  log('restored', { ok, error, destination: destinationAgentId, home })
}

/** A main chat can't be kept as history only. */
async function otherChats(store: BackupStore, { agentId, snapshotId, conversationId }: Subject): Promise<string[]> {
  const ids: string[] = []
  for (const { kind, hash } of store.readSnapshot(agentId, snapshotId).entries) {
    // A snapshot has entries of other kinds too, and only these records are parsed for a chat's
    // id.
    if (kind !== 'conversation-record') continue
    const { id, main } = JSON.parse((await store.getObject(hash)).toString())
    // Either the record's own mark or the form of the id makes a chat a main one. With a main
    // chat, `c1` and `c2`, a replay of `c1` excludes just `c2`. An id that isn't in the snapshot
    // excludes every chat but the main one, and nothing fails here.
    if (typeof id === 'string' && id !== conversationId && main !== true && !isMainChatId(id)) ids.push(id)
  }
  return ids
}
