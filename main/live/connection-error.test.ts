/*
 * Checks that raw connection errors become sentences that a person can act on.
 */
import { expect, test } from 'vitest'
import type { ConnectionConfig } from '../settings/connection-settings.ts'
import { describeConnectionError } from './connection-error.ts'

// The three reasons stand for an address without a usable scheme, a server that doesn't answer and
// an address that can't be parsed. With a `remote` backend, all give the same sentence.
test.each([
  'The URL\'s protocol must be one of "ws:", "wss:", "http:", "https:".',
  'Timed out waiting for runtime_start_response',
  'Invalid URL',
])('a server of one\'s own is told as out of reach, and not as "%s"', reason => {
  const config = { backend: 'remote', serverUrl: 'example:1' } as ConnectionConfig
  expect(describeConnectionError(new Error(reason), config)).toBe(
    'Could not reach the Letta server at example:1. Check that it is running and that the URL is correct.',
  )
})

// The disk check comes before the backend is looked at.
test('a full disk is told as one', () => {
  const error = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  expect(describeConnectionError(error, { backend: 'local' } as ConnectionConfig)).toMatch(/^The disk is full/)
})
