/*
 * Reads small documents made by `pdfOf` and checks where reading stops and which annotations are
 * added to the text of a page.
 */
import { expect, test } from 'vitest'
import { pdfOf } from './pdf.fixture.ts'
import { pdfText } from './pdf-text.ts'

test('of a document that takes too long, what was read by then is given', async () => {
  const most = { pages: 9, characters: 999 }
  const pdf = pdfOf([['One'], ['Two']])
  // No time is left from the start, yet the first page is read in any case; `pages` still counts
  // the whole document.
  expect(await pdfText(pdf, { ...most, ms: 0 })).toEqual({ text: '--- Page 1 ---\nOne', pages: 2, cut: true })
  expect(await pdfText(pdf, most)).toMatchObject({ text: expect.stringMatching(/Two$/), cut: false })
})

test('what somebody has filled into a form or noted on a page is read with it', async () => {
  const field = (rest: string) => `<< /Type /Annot /Subtype /Widget /Rect [9 9 99 99] ${rest} >>`
  // Both boxes have "Yes" as their ticked state, so "Off" counts as not ticked.
  const box = (name: string, state: string) =>
    field(`/FT /Btn /T (${name}) /V /${state} /AS /${state} /AP << /N << /Yes null /Off null >> >>`)
  const annotations = [
    field('/FT /Tx /T (f1) /TU (Full name) /V (Robin Field)'),
    field('/FT /Tx /T (street)'),
    box('married', 'Yes'),
    box('retired', 'Off'),
    '<< /Type /Annot /Subtype /FreeText /Rect [9 9 99 99] /Contents (Sent on Monday) >>',
  ]
  const { text } = await pdfText(pdfOf([['Application']], annotations.join(' ')), { pages: 9, characters: 999 })
  const added = ['Full name: Robin Field', 'Sent on Monday', 'married: ticked']
  // The first four lines are the page's mark, its text, a blank and the heading. The empty
  // "street" and the box that is off add nothing.
  expect(text.split('\n').slice(4).toSorted()).toEqual(added)
  expect(text).toMatch(/^--- Page 1 ---\nApplication\n\n\(Filled in/)
})
