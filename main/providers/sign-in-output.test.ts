/*
 * Feeds made-up program output to the reader and compares the link, code, question and shown lines
 * that come back. Most cases pass whole lines to `readSignInOutput`. The last one pushes pieces
 * through two streams of one `OutputLines` and reads the result between the pieces, as a
 * half-printed line already counts.
 */
import { expect, test } from 'vitest'
import { OutputLines, readSignInOutput } from './sign-in-output.ts'

const read = (...lines: string[]) => readSignInOutput(lines)

test('the last link, code and question are found, whatever stands around them', () => {
  expect(
    read(
      'Visit \x1b[4;34mhttps://a.example/device?x=1\x1b[0m to go on with the sign-in',
      '',
      '  https://b.example/z ',
      'Then enter code: \x1b[1mabcd-12ef\x1b[0m',
      'Sign-in requires input:  Which one? ',
    ),
  ).toEqual({
    url: 'https://b.example/z',
    code: 'ABCD-12EF',
    prompt: 'Which one?',
    lines: [
      'Visit https://a.example/device?x=1 to go on with the sign-in',
      'Then enter code: abcd-12ef',
      'Sign-in requires input:  Which one?',
    ],
  })
  // Of 20 lines the last 12 are shown.
  expect(read('Working')).toEqual({ url: null, code: null, prompt: null, lines: ['Working'] })
  expect(read(...Array.from({ length: 20 }, (_, line) => `${line}`)).lines).toHaveLength(12)
})

test('only what can be a code counts as one', () => {
  // Plain letters count as a code when nothing but punctuation follows; a digit or a hyphen lifts
  // that condition. `wx-yz` fails because its first group has two characters and three are needed.
  const codes: [string, string | null][] = [
    ['Enter code WXYZ', 'WXYZ'],
    ['Your user code: wxyz.', 'WXYZ'],
    ['Enter code AB12 in your browser', 'AB12'],
    ['Enter code wx-yz', null],
    ['Enter code wxy-zab now', 'WXY-ZAB'],
    ['Enter code below to continue', null],
    ['Enter code shown in the browser', null],
    ['The code: 1234', null],
  ]
  for (const [line, code] of codes) expect([line, read(line).code]).toEqual([line, code])
})

test('questions are known by their words', () => {
  for (const line of ['Paste the redirect URL here:', 'GitHub Enterprise URL', 'Name (blank for none)']) {
    // The later line without a question does not displace the one found before it.
    expect(read(line, 'Thanks').prompt).toBe(line)
  }
})

test('a line cut in pieces is one line, and counts before it ends', () => {
  const output = new OutputLines()
  // Both streams append to one list, but each remembers its own open line, so the warning does not
  // split the link.
  const [out, err] = [output.stream(), output.stream()]
  out('Open https://exam')
  err('A warning\r')
  expect(readSignInOutput(output.lines).url).toBe('https://exam')
  out('ple.org/device\r')
  err('\nand more')
  out('\nenter code: AB')
  // `AB` is too short for a code until the next piece makes it `AB12-CD34`.
  expect(readSignInOutput(output.lines)).toMatchObject({ url: 'https://example.org/device', code: null })
  out('12-CD34\n\nrequires input: Where?')
  expect(readSignInOutput(output.lines)).toEqual({
    url: 'https://example.org/device',
    code: 'AB12-CD34',
    prompt: 'Where?',
    lines: ['A warning', 'and more', 'enter code: AB12-CD34', 'requires input: Where?'],
  })
  for (let line = 0; line < 300; line++) out(`\n${line}`)
  expect(output.lines).toHaveLength(200)
})
