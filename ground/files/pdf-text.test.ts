import { expect, test } from 'vitest'
import { pdfOf } from './pdf.fixture.ts'
import { pdfText } from './pdf-text.ts'

test('of a document that takes too long, what was read by then is given', async () => {
  const most = { pages: 9, characters: 999 }
  const pdf = pdfOf([['One'], ['Two']])
  expect(await pdfText(pdf, { ...most, ms: 0 })).toEqual({ text: '--- Page 1 ---\nOne', pages: 2, cut: true })
  expect(await pdfText(pdf, most)).toMatchObject({ text: expect.stringMatching(/Two$/), cut: false })
})
