/*
 * Lays down the tables and brings an existing database up to the present form. TABLES must run
 * first, since the migration alters one of its tables. The migration is given the version found at
 * opening and runs the steps still due, rereading the stored items to fill in keys their rows
 * lack. The new version is written in the same transaction as the changes, so a failure leaves the
 * old state to start from again.
 */
import { type Followup, isClosed } from '../../../bridge/records/followups.ts'
import { jsonDigest } from '../../system/sha256.ts'
import type { Database } from './database.ts'
import { semanticKey, sourceFingerprint } from './keys.ts'

/**
 * Raising it needs a matching step in migrate, where steps are chosen by version; a file with a
 * higher number is refused at opening.
 */
export const SCHEMA_VERSION = 2

/** Every `scope` is a scope's key, every time UTC with milliseconds, every `day` one of the policy's zone. */
export const TABLES = `
  CREATE TABLE IF NOT EXISTS intentions (
    id TEXT PRIMARY KEY, scope TEXT NOT NULL, dedupe TEXT NOT NULL, data TEXT NOT NULL, closed_at TEXT,
    UNIQUE (scope, dedupe));
  CREATE TABLE IF NOT EXISTS intention_settings (scope TEXT PRIMARY KEY, policy TEXT, cursor TEXT);
  CREATE TABLE IF NOT EXISTS intention_policy_state (
    scope TEXT PRIMARY KEY, generation INTEGER NOT NULL, material TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS intention_outbox (
    id TEXT PRIMARY KEY, scope TEXT NOT NULL, owner TEXT NOT NULL, otid TEXT NOT NULL UNIQUE,
    lease_until TEXT NOT NULL, state TEXT NOT NULL, run_id TEXT, delivery_id TEXT, day TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS intention_invocations (
    id INTEGER PRIMARY KEY, scope TEXT NOT NULL, followup_id TEXT NOT NULL, day TEXT NOT NULL, at TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS intention_owned_inputs (
    scope TEXT NOT NULL, otid TEXT NOT NULL, at TEXT NOT NULL, PRIMARY KEY (scope, otid));
  CREATE TABLE IF NOT EXISTS intention_input_provenance (
    scope TEXT NOT NULL, otid_hash TEXT NOT NULL, PRIMARY KEY (scope, otid_hash));
  CREATE TABLE IF NOT EXISTS intention_classifier_jobs (
    id TEXT PRIMARY KEY, scope TEXT NOT NULL, day TEXT NOT NULL, at TEXT NOT NULL, state TEXT NOT NULL,
    conversation_id TEXT);
  CREATE TABLE IF NOT EXISTS intention_capture_log (
    scope TEXT NOT NULL, key TEXT NOT NULL, batch TEXT NOT NULL, at TEXT NOT NULL, state TEXT NOT NULL,
    generation INTEGER NOT NULL, PRIMARY KEY (scope, key));
  CREATE INDEX IF NOT EXISTS intentions_scope ON intentions (scope);
  CREATE INDEX IF NOT EXISTS intention_capture_batch ON intention_capture_log (scope, batch);
  CREATE INDEX IF NOT EXISTS intention_classifier_day ON intention_classifier_jobs (scope, day);`

export const ADD_SOURCE = 'INSERT OR IGNORE INTO intention_sources (scope, fingerprint, followup_id) VALUES (?, ?, ?)'

/** Harmless to repeat; a database that is up to date isn't written to. */
export function migrate(db: Database, version: number): void {
  db.exec(`CREATE TABLE IF NOT EXISTS intention_sources (
    scope TEXT NOT NULL, fingerprint TEXT NOT NULL, followup_id TEXT NOT NULL, PRIMARY KEY (scope, fingerprint))`)
  // SQLite has no IF NOT EXISTS for adding a column, so it is looked for first.
  if (!db.get("SELECT 1 FROM pragma_table_info('intentions') WHERE name = 'semantic'")) {
    db.exec('ALTER TABLE intentions ADD COLUMN semantic TEXT')
  }
  // A file at 0 takes both steps in turn: the first stores digests of the message id alone, the
  // second replaces them with fingerprints that include the words. In a new file both find no
  // rows.
  if (version < 1) addSourcesAndMeanings(db)
  if (version < 2) fingerprintSources(db)
  // Can't stand in TABLES, which runs before an older file has the column.
  db.exec('CREATE INDEX IF NOT EXISTS intentions_semantic ON intentions (scope, semantic)')
  if (version < SCHEMA_VERSION) db.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`)
}

/**
 * SQLite puts nulls last in descending order, so the latest closed come first and open items at
 * the end. As ADD_SOURCE keeps the first, a closed item wins a source it shares with an open one.
 */
const everyItem = (db: Database) =>
  db
    .all<{ scope: string; data: string }>('SELECT scope, data FROM intentions ORDER BY closed_at DESC')
    .map(({ scope, data }) => ({ scope, item: JSON.parse(data) as Followup }))

function addSourcesAndMeanings(db: Database): void {
  for (const { scope, item } of everyItem(db)) {
    if (item.sourceMessageId) db.run(ADD_SOURCE, scope, jsonDigest(item.sourceMessageId), item.id)
    if (!isClosed(item)) db.run('UPDATE intentions SET semantic = ? WHERE id = ?', semanticKey(item), item.id)
  }
}

/** So that one message may yield several items. */
function fingerprintSources(db: Database): void {
  for (const { scope, item } of everyItem(db)) {
    // Closing blanks these fields, so the fingerprint of the original input can't be worked out
    // any more.
    if (!item.sourceMessageId || !item.summary || !item.action) continue
    // For a second item of the same message the old row is already gone, and its own words give it
    // a row beside the first.
    db.run('DELETE FROM intention_sources WHERE scope = ? AND fingerprint = ?', scope, jsonDigest(item.sourceMessageId))
    db.run(ADD_SOURCE, scope, sourceFingerprint(item), item.id)
  }
}
