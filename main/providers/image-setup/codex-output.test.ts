/*
 * Checks how Codex's printed words are read: the login status with its exit code, the lines of a
 * sign-in, and the buffer that makes lines from the pieces of two streams. The output is written
 * out as text, so no program has to run.
 */
import { expect, test } from 'vitest'
import { LoginOutput, readCodexLogin, readCodexStatus } from './codex-output.ts'

const PAGE = 'https://auth.openai.com/codex/device'

test.each([
  ['warning\r\n\x1b[1mLogged in using ChatGPT\x1b[0m\r\n', 0, 'chatgpt'],
  ['Logged in using an API key - sk-***', 0, 'api-key'],
  ['Logged in using Amazon Bedrock', 0, 'other'],
  ['Logged in somehow', 0, 'other'],
  ['  Not logged in', 0, null],
  ['Logged in using ChatGPT', 1, null],
  ['Logged in using ChatGPT', null, null],
])('the status %j with exit code %s', (output, exitCode, authMode) => {
  expect(readCodexStatus(output, exitCode)).toMatchObject({ authMode, signedIn: authMode !== null })
})

// Order matters in these lines: a bare ABCD-1234 counts after the page's address, not before it.
// An empty 'error:' leaves the earlier error standing.
test.each<[string[], object]>([
  [['Hello'], { url: null, code: null, error: null, message: 'Starting the ChatGPT sign-in…' }],
  [['Starting local login server on http://localhost:1455.'], { url: null, message: 'Waiting for your browser…' }],
  [[`(see ${PAGE}).`, 'https://auth.openai.com.evil.test http://chatgpt.com https://me@chatgpt.com'], { url: PAGE }],
  [['ABCD-1234', PAGE], { code: null, message: 'Finish signing in to ChatGPT in your browser.' }],
  [[PAGE, 'Enter this one-time code (expires in 15 minutes)'], { code: null }],
  [[PAGE, 'Enter this one-time code (expires in 15 minutes)', '  ABCD-1234 '], { code: 'ABCD-1234' }],
  [['Your one-time code: wxyz-abc is ready'], { code: 'WXYZ-ABC' }],
  [['Your one-time code: wxyz.'], { code: 'WXYZ' }],
  [['Successfully logged in', 'Error: bad token=abc'], { succeeded: true, message: 'bad token=[redacted]' }],
  [['x: Error logging in with device code:  busy', 'error:'], { error: "Codex couldn't start the sign-in. busy" }],
  [
    ['Error logging in with device code: device auth timed out'],
    { error: expect.stringMatching(/^The one-time code/) },
  ],
])('the sign-in prints %j', (lines, reading) => {
  expect(readCodexLogin(lines)).toMatchObject(reading)
})

test('each stream completes its own line, and neither a line nor their number grows without end', () => {
  const output = new LoginOutput()
  output.add('https://auth.', 'stdout')
  output.add('x'.repeat(10_000), 'stderr')
  output.add('openai.com\r\nrest', 'stdout')
  // Of the 10,000 characters the first 4000 become a line. The address was waiting for its end on
  // the other stream, and 'rest' still is.
  expect(output.lines).toEqual(['x'.repeat(4000), 'https://auth.openai.com', 'rest'])
  output.add('\n'.repeat(500), 'stdout')
  // 'rest' and 500 line breaks complete 500 lines, which makes 502 with the two before; the last
  // 200 stay.
  expect(output.lines).toHaveLength(200)
})
