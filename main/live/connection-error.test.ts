import { expect, test } from 'vitest'
import type { ConnectionConfig } from '../settings/connection-settings.ts'
import { describeConnectionError } from './connection-error.ts'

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
