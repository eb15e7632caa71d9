/*
 * Checks where a summary ends and the kept messages begin, and what text goes into and comes out
 * of the summarising model. The first part works on bare role patterns with `firstKept`; the
 * second runs `summarise` with a generator as its model.
 */
import { expect, test } from 'vitest'
import type { Model } from '../models/model.ts'
import type { StoredMessage } from '../store/store.ts'
import { firstKept } from './compaction.ts'
import { summarise } from './summarise.ts'

/** "u" a person's message, "a" an answer, "t" a tool's result; each of 100 tokens. */
const transcript = (roles: string) =>
  [...roles].map((letter, index): StoredMessage => {
    const role = { u: 'user', a: 'assistant', t: 'toolResult' }[letter]
    return { id: String(index), role, content: 'x'.repeat(400), timestamp: index } as unknown as StoredMessage
  })

// `running` is the index where the running turn starts; the transcript's length means that none
// runs. In the first row 500 tokens would reach back to index 1, an answer, so the cut moves on to
// the question at 2. In the third the turn's 700 tokens exceed `most`, and `room` holds the four
// messages from 5.
test.each([
  { what: 'the last turns that fit', roles: 'uauaua', room: 500, running: 6, kept: 2 },
  { what: 'the running turn whole', roles: 'uauatatat', room: 150, running: 2, most: 900, kept: 2 },
  { what: 'its last steps when it leaves no room', roles: 'uauatatat', room: 450, running: 2, most: 600, kept: 5 },
  { what: 'the last steps of a turn that fills everything', roles: 'uatatatat', room: 450, running: 0, kept: 5 },
  { what: 'at least one step', roles: 'uatattt', room: 100, running: 0, kept: 3 },
  { what: 'nothing when nothing runs and all is too long', roles: 'uaua', room: 50, running: 4, kept: 4 },
])('a summary leaves $what', ({ roles, room, running, most, kept }) => {
  expect(firstKept(transcript(roles), room, running, most)).toBe(kept)
})

test('an answer that had no end is summarised without its echo, and the summary has no thoughts', async () => {
  const asked: string[] = []
  const answer: Model['answer'] = async function* ({ messages }) {
    asked.push(String(messages[0]!.content))
    // The thought comes inside the streamed text here, and as a part of its own in the whole
    // answer below.
    yield { type: 'text', text: `${'Hm. '.repeat(1_500)}</think>They talked.` }
    const thought = { type: 'thinking', thinking: 'Hm.' } as const
    yield { type: 'whole', content: [thought, { type: 'text', text: 'They talked.' }], api: '' }
  }
  const model = { contextWindow: 32_000, answer } as Model
  const echo = { type: 'text', text: `Well. ${'And so on. '.repeat(3_000)}` }
  const messages = [{ role: 'assistant', content: [echo] } as StoredMessage]
  expect(await summarise(model, messages, 1_000, new AbortController().signal)).toBe('They talked.')
  expect(asked).toEqual(['You: Well. And so on…'])
})
