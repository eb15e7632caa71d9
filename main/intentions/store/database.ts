import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { reportIntentionsStorageError } from './storage-error.ts'

/** The one connection, with the clock by which its rows are dated. */
export class Database {
  readonly now: () => number
  readonly #connection: DatabaseSync
  readonly #statements = new Map<string, StatementSync>()

  constructor(path: string, now: () => number) {
    this.#connection = new DatabaseSync(path)
    this.now = now
  }

  exec(sql: string): void {
    this.#connection.exec(sql)
  }

  run(sql: string, ...values: SQLInputValue[]): void {
    this.#prepared(sql).run(...values)
  }

  get<Row>(sql: string, ...values: SQLInputValue[]): Row | undefined {
    return this.#prepared(sql).get(...values) as Row | undefined
  }

  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#prepared(sql).all(...values) as Row[]
  }

  /** `rows` is a table with its conditions. */
  count(rows: string, ...values: SQLInputValue[]): number {
    return this.get<{ count: number }>(`SELECT count(*) AS count FROM ${rows}`, ...values)!.count
  }

  /** The work happens whole or not at all. It waits for nothing, and begins no other transaction. */
  tx<Result>(work: () => Result): Result {
    this.exec('BEGIN IMMEDIATE')
    try {
      const result = work()
      this.exec('COMMIT')
      return result
    } catch (failure) {
      try {
        if (this.#connection.isTransaction) this.exec('ROLLBACK')
      } catch (rollback) {
        reportIntentionsStorageError(rollback, 'roll back transaction')
      }
      throw failure
    }
  }

  close(): void {
    this.#connection.close()
  }

  #prepared(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? this.#connection.prepare(sql)
    this.#statements.set(sql, statement)
    return statement
  }
}
