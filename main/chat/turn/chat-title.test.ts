/*
 * Runs chatTitle over first messages with text, a GIF, files only and nothing at all, and checks
 * the limit from both sides: 60 characters stay whole, 61 are cut.
 */
import { expect, test } from 'vitest'
import { gifTag } from '../../../bridge/chat/message-markup.ts'
import { chatTitle } from './chat-title.ts'

const file = (name: string) => ({ kind: 'text', name, text: '' }) as const

test.each([
  ['First line \nsecond', [], 'First line'],
  [gifTag('"Hi" & bye', 'https://gif'), [], 'GIF: "Hi" & bye'],
  ['', [file('a.txt'), file('b.txt')], 'a.txt, b.txt'],
  ['', [], 'New chat'],
  ['x'.repeat(60), [], 'x'.repeat(60)],
  ['x'.repeat(61), [], `${'x'.repeat(59)}...`],
  // Never half a character.
  [`${'x'.repeat(58)}😀😀`, [], `${'x'.repeat(58)}...`],
])('a chat that begins with %j is called after it', (text, attachments, title) => {
  expect(chatTitle(text, attachments)).toBe(title)
})
