/*
 * Checks that no secret gets out through a failed backup, whether in the text the person reads, in
 * the log or in a stored record. Failures with a message of their own have addresses and labelled
 * secrets cut out of it, while those of a source are put together anew from checked fields, and
 * others get a fixed sentence. Made-up secrets such as `sk-1` go in at one end, and the tests
 * compare what comes out at the other.
 */
import { expect, test, vi } from 'vitest'
import { LettaAbortError, LettaConnectionError, LettaError } from '#letta-client'
import { BackupError, safeBackupError } from './backup-error.ts'
import { BackupSourceError, backupSourceFailure, type SourceContext } from './source-error.ts'
import { sanitizeBackupState } from './sources/sanitize-state.ts'

test.each([
  ['at https://me:pw@host:8/a/b?key=1#x now', 'at https://host:8/a/b now'],
  ['at HTTP://[ now', 'at  now'],
  [
    'api_key=sk-1, API key: sk-2; apikey = sk-3 more',
    'api_key=[redacted], API key: [redacted]; apikey = [redacted] more',
  ],
  ['{"token": "two words", "n": 1}', '{"token": [redacted], "n": 1}'],
  ['{\\"password\\":\\"two words\\"}', '{\\"password\\":[redacted]}'],
  [`password='it\\'s long' then`, 'password=[redacted] then'],
  ['Authorization: Bearer abc.def was sent', 'Authorization: [redacted] was sent'],
  ['The token was refused.', 'The token was refused.'],
])('a failure’s text loses its secrets: %s', (message, safe) => {
  expect(safeBackupError(new BackupError(message))).toBe(safe)
})

test('a source’s failure says only what can’t be a secret', () => {
  // The casts let through values that the types forbid, as a careless caller might.
  const said = (context: object, code: string, status?: number) =>
    new BackupSourceError(context as SourceContext, code as never, status).message
  // Here the unknown operation and code fall back to `messages.list` and `request_failed`, and the
  // chat, the numbers and the status 600 are left out. The next case shows the same fields with
  // values that pass.
  expect(
    said({ operation: 'GET /?key=1', chat: 'conv-1', page: -1, count: 1.5, limit: '9', url: 'x' }, 'odd', 600),
  ).toBe('Backup source operation failed [operation=messages.list, code=request_failed]. Request details omitted.')
  expect(said({ limit: 100, page: 3, chat: 'main', operation: 'passages.list' }, 'cursor_repeated', 404)).toBe(
    'Incomplete archival records [operation=passages.list, chat=main, page=3, limit=100, code=cursor_repeated, status=404]. Request details omitted.',
  )
  // The message is overwritten after the error was made. It still doesn't get out, because the
  // text is built again from context, code and status.
  const changed = Object.assign(new BackupSourceError({ operation: 'git.capture' }, 'page_limit'), { message: 'sk-1' })
  expect(safeBackupError(changed)).toMatch(/^Backup page limit reached \[operation=git.capture/)
  expect(backupSourceFailure(changed, { operation: 'git.capture', page: 7 }).message).toContain(
    'page=7, code=page_limit',
  )
  expect(safeBackupError(new Error('sk-1'))).toMatch(/^Backup source or verification operation failed;/)
})

test('a failure is told by the first four of its causes, and logged without its words', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Built from the last code backwards, so the first code named is the outermost error.
  const chain = (...codes: string[]) =>
    codes.reduceRight<Error | undefined>(
      (cause, code) => Object.assign(new Error('sk-1', { cause }), { code }),
      undefined,
    )
  const codeOf = (error: unknown) => backupSourceFailure(error, { operation: 'agent.retrieve' }).code
  // The timeout is fourth and wins over the lost connection before it. In the next line it's
  // fifth, out of reach, so `ECONNRESET` decides.
  expect(codeOf(chain('A', 'B', 'ECONNRESET', 'ETIMEDOUT'))).toBe('request_timeout')
  expect(codeOf(chain('A', 'B', 'ECONNRESET', 'D', 'ETIMEDOUT'))).toBe('connection_failed')
  expect([new LettaAbortError('x'), new LettaConnectionError('x'), null].map(codeOf)).toEqual([
    'request_timeout',
    'connection_failed',
    'request_failed',
  ])
  // The log names the classes and codes along the chain, but neither the address nor the message
  // "sk-1".
  codeOf(new LettaError('https://host/?key=sk-1', { status: 503, cause: chain('E1') }))
  expect(warn).toHaveBeenLastCalledWith(
    '[backup] agent.retrieve failed: request_failed status 503 (LettaError <- Error:E1)',
  )
  warn.mockRestore()
})

test('a record loses its credentials, and instructions that begin with a link keep their words', () => {
  const record = {
    llm: [{ API_KEY: 'sk', apiKeyHint: 'sk…', Authorization: 'x', endpoint: 'HTTPS://u:p@host:81/v1?key=1#f' }],
    system: 'https://example.org/guide?x=1 is your guide.\nRead it.',
    broken: 'http://[ and more',
  }
  // `API_KEY` and `Authorization` are dropped with their values, whatever their case; the hint is
  // kept. Addresses lose login, query and fragment, but the words after them stay.
  expect(sanitizeBackupState(record)).toEqual({
    llm: [{ apiKeyHint: 'sk…', endpoint: 'https://host:81/v1' }],
    system: 'https://example.org/guide is your guide.\nRead it.',
    broken: '[invalid endpoint] and more',
  })
})

test('a full disk is named, without the failure’s own words', () => {
  const failure = Object.assign(new Error('ENOSPC: token=secret'), { code: 'ENOSPC' })
  expect(safeBackupError(failure)).toBe('The disk is full. Free some space, then try again.')
})
