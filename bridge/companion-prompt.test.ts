import { expect, test } from 'vitest'
import {
  COMPANION_PERSONAL,
  COMPANION_TECHNICAL,
  companionPromptParts,
  composeCompanionPrompt,
  replaceCompanionPersonal,
  upgradeCompanionPrompt,
} from './companion-prompt.ts'

const HEADING = '## Context Architecture'
const LINE = '-'.repeat(20)

test('a composed prompt is current, and its parts are found again', () => {
  const prompt = composeCompanionPrompt(' I am Rowan. ')
  expect(prompt).toBe(` I am Rowan. \n${'-'.repeat(134)}\n${COMPANION_TECHNICAL}`)
  expect(upgradeCompanionPrompt(prompt)).toBe(prompt)
  expect(companionPromptParts(prompt)).toMatchObject({ personal: ' I am Rowan. ', technical: COMPANION_TECHNICAL })
  expect(composeCompanionPrompt()).toBe(composeCompanionPrompt(COMPANION_PERSONAL))
  expect(composeCompanionPrompt('').startsWith('\n-')).toBe(true)
})

test('no text of this release breaks the form that stored prompts are recognised by', () => {
  expect(COMPANION_TECHNICAL.startsWith(`${HEADING}\n`) && COMPANION_TECHNICAL.endsWith('.\n')).toBe(true)
  expect(COMPANION_TECHNICAL).not.toMatch(/\r|Url\)/)
  expect(COMPANION_PERSONAL).not.toMatch(/^-{20}/m)
})

test.each([
  // [prompt, with the personal part "New", with an empty one]
  [`Me\n${LINE}\n${HEADING}`, `New\n${LINE}\n${HEADING}`, `\n${LINE}\n${HEADING}`],
  [`Me\r\n${LINE} \t\r\n\r\n${HEADING}`, `New\r\n${LINE} \t\r\n\r\n${HEADING}`, `\r\n${LINE} \t\r\n\r\n${HEADING}`],
  [`${LINE}\n\n ${HEADING}`, `New\n${LINE}\n\n ${HEADING}`, `${LINE}\n\n ${HEADING}`],
  [`Me\r${LINE}\r${HEADING}`, `New\n${LINE}\r${HEADING}`, `${LINE}\r${HEADING}`],
  [`${HEADING}\n${LINE}--\n${HEADING}\n${LINE}\nMore`, `New\n${LINE}--\n${HEADING}\n${LINE}\nMore`, null],
])('the personal part alone is replaced: %j', (prompt, replaced, emptied) => {
  const parts = companionPromptParts(prompt)!
  expect(parts.personal + parts.separator + parts.divider + parts.technical).toBe(prompt)
  expect(replaceCompanionPersonal(prompt, 'New')).toBe(replaced)
  if (emptied !== null) expect(replaceCompanionPersonal(prompt, '')).toBe(emptied)
  expect(upgradeCompanionPrompt(prompt)).toBe(parts.personal + parts.separator + parts.divider + COMPANION_TECHNICAL)
})

test.each([
  '',
  `Me\n${HEADING}`,
  `Me\n${LINE.slice(1)}\n${HEADING}`,
  `Me\n ${LINE}\n${HEADING}`,
  `Me\n${LINE}.\n${HEADING}`,
  `Me\n${LINE}`,
  `Me\n${LINE}\nA rule of my own\n${LINE}\n${HEADING}`,
])('another prompt has no such parts: %j', prompt => {
  expect([
    companionPromptParts(prompt),
    replaceCompanionPersonal(prompt, 'New'),
    upgradeCompanionPrompt(prompt),
  ]).toEqual([null, null, null])
})
