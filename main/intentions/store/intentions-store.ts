// Everything that is kept of follow-ups. Each operation runs to its end before another begins, and each change is one
// transaction.
import { chmodSync, closeSync, existsSync, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import { captureLog } from './capture-log.ts'
import { claims } from './claims.ts'
import { classifierJobs } from './classifier-jobs.ts'
import { Database } from './database.ts'
import { items } from './items.ts'
import { ownedInputs } from './owned-inputs.ts'
import { policies } from './policies.ts'
import { retention } from './retention.ts'
import { migrate, SCHEMA_VERSION, TABLES } from './schema.ts'
import { reportIntentionsStorageError } from './storage-error.ts'
import { IN_MEMORY } from './storage-metadata.ts'
import { demand } from './value-rules.ts'

/**
 * The catch in openDatabase knows a refusal by this text and passes that error on as it is,
 * without logging it as a storage failure.
 */
const UNSUPPORTED = 'UNSUPPORTED_STORE_VERSION'

export type IntentionsStore = ReturnType<typeof openIntentions>

/**
 * The parts share one connection. Their methods are spread into one object, where a repeated name
 * would silently replace the earlier one.
 */
export function openIntentions(path: string, now: () => number = Date.now) {
  const db = openDatabase(path, now)
  return {
    ...policies(db),
    ...captureLog(db),
    ...items(db),
    ...retention(db),
    ...claims(db),
    ...ownedInputs(db),
    ...classifierJobs(db),
    close: () => db.close(),
  }
}

/** Succeeds whole or leaves nothing open; what stands in the file is never reset. */
function openDatabase(path: string, now: () => number): Database {
  let opened: Database | undefined
  let operation = 'prepare storage files'
  try {
    if (path !== IN_MEMORY) prepareFiles(path)
    operation = 'open database'
    const db = new Database(path, now)
    opened = db
    operation = 'read schema version'
    // A new file reads 0. The number is taken before the tables are made, because migrate needs
    // the version as it was found, and a newer file is refused before the statements below touch
    // it.
    const version = db.get<{ user_version: number }>('PRAGMA user_version')!.user_version
    demand(version <= SCHEMA_VERSION, UNSUPPORTED)
    operation = 'enable WAL'
    db.exec('PRAGMA journal_mode = WAL')
    operation = 'initialize schema'
    db.exec('PRAGMA busy_timeout = 3000; PRAGMA secure_delete = ON')
    db.tx(() => db.exec(TABLES))
    operation = 'migrate schema'
    db.tx(() => migrate(db, version))
    operation = 'secure storage files'
    // Switching to WAL and writing may have made the side files since prepareFiles looked for
    // them.
    if (path !== IN_MEMORY) secureSideFiles(path)
    return db
  } catch (failure) {
    const isNewer = failure instanceof Error && failure.message === UNSUPPORTED
    const error = isNewer ? failure : reportIntentionsStorageError(failure, operation, path)
    try {
      // A failure to close is logged, but the first failure is the one thrown.
      opened?.close()
    } catch (closing) {
      reportIntentionsStorageError(closing, 'close failed initialization')
    }
    throw error
  }
}

function prepareFiles(path: string): void {
  // The mode counts only for a folder made here; chmod does the same for one that stood already.
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  chmodSync(dirname(path), 0o700)
  // Append mode makes a missing file and leaves the contents of an existing one alone.
  closeSync(openSync(path, 'a', 0o600))
  chmodSync(path, 0o600)
  secureSideFiles(path)
}

function secureSideFiles(path: string): void {
  for (const file of [`${path}-wal`, `${path}-shm`].filter(existsSync)) chmodSync(file, 0o600)
}
