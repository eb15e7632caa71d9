/*
 * Gives `refuseLeftOut` new texts with one doubtful line each, and compares the message of its
 * refusal, or null where it lets the text pass.
 */
import { expect, test } from 'vitest'
import { refuseLeftOut } from './left-out.ts'

/**
 * The old text has more lines than the three-line samples, so the exemption for equally long texts
 * doesn't apply to them.
 */
const refusal = (text: string, before = 'Once upon a time\nthere was a queen ...\nThe end\n… she said.\n') => {
  try {
    refuseLeftOut(text, before)
  } catch (error) {
    return (error as Error).message
  }
  return null
}

test('a line that stands for others is told from one that only begins with dots', () => {
  for (const line of [
    '… (rest unchanged)',
    '...rest unchanged',
    '...(unchanged)',
    '[The rest is unchanged]',
    '<!-- ... -->',
    '  // ... existing code ...',
    '# … (Rest wie bisher)',
    '- ...',
  ])
    expect(refusal(`New\n${line}\nlast`)).toBe(`Nothing was replaced: write out what “${line.trim()}” stands for.`)
  for (const line of [
    '…and then it rained.',
    '…über Nacht',
    'To be continued …',
    '… she said.',
    '  ...options,',
    '  ...(isNew && { id }),',
    '    ...',
    '["a", "b"]',
    '## Unchanged',
  ])
    expect(refusal(`New\n${line}\nlast`)).toBeNull()
  // One dotted line and three lines on both sides: nothing is gone.
  expect(refusal('Blätter\n… fallen\nweit', 'Leaves\n… fall\nfar')).toBeNull()
})
