/*
 * Checks how attachments reach the companion: messageContent joins words and files into one text
 * and adds pictures as separate parts, while resolvePdfs first turns each PDF into a text
 * attachment. The PDFs are built in memory from lists of lines, one list per page.
 */
import { expect, test } from 'vitest'
import type { Attachment } from '../../../bridge/records/chat.ts'
import { pdfOf as pdfFile } from '../../../ground/files/pdf.fixture.ts'
import { messageContent } from './message-content.ts'
import { resolvePdfs } from './pdf-text.ts'

const image: Attachment = { kind: 'image', name: 'b.png', mediaType: 'image/png', data: 'AAAA' }
const note: Attachment = { kind: 'text', name: 'a.txt', text: ' as it is \n' }

test('files stand behind the words, pictures beside them', () => {
  expect(messageContent('  Look \n', [])).toBe('Look')
  // The file's text is kept untouched, so its own last line break is followed by the one before
  // the closing tag.
  const file = '<attached-file name="a.txt">\n as it is \n\n</attached-file>'
  expect(messageContent('Look', [note, note])).toBe(`Look\n\n${file}\n\n${file}`)
  expect(messageContent(' ', [image])).toEqual([
    { type: 'text', text: '<attached-image name="b.png" />' },
    { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AAAA' } },
  ])
  // In a name the quote, "<" and "&" are escaped, ">" stays, and the line break becomes one space.
  const odd: Attachment = { ...note, name: 'say "<a> & b"\r\n.txt', text: '' }
  expect(messageContent('', [odd])).toContain('<attached-file name="say &quot;&lt;a> &amp; b&quot; .txt">')
})

const pdfOf = (pages: string[][]): Attachment => ({
  kind: 'pdf',
  name: 'paper.pdf',
  data: pdfFile(pages).toString('base64'),
})

const textOf = async (pages: string[][]) => {
  const [read] = await resolvePdfs([pdfOf(pages)])
  return read?.kind === 'text' ? read.text : ''
}

test('a PDF is sent as its text, page by page', async () => {
  // An empty page keeps its number, so the third page is still called Page 3.
  const second = '--- Page 2 ---\n(No text: this page may be scanned, or empty.)'
  expect(await resolvePdfs([image, pdfOf([['One  ', 'two'], ['  '], ['Three']]), note])).toEqual([
    image,
    { kind: 'text', name: 'paper.pdf', text: `--- Page 1 ---\nOne\ntwo\n\n${second}\n\n--- Page 3 ---\nThree` },
    note,
  ])
})

test('of a long PDF the first part is sent, and the companion told so', async () => {
  const many = await textOf(Array.from({ length: 301 }, (_, index) => [`Page ${index + 1}`]))
  expect(many).toContain('Page 300')
  expect(many).not.toContain('Page 301')
  expect(many).toMatch(/\n\n\(Only the first part of this 301-page PDF was included\.\)$/)

  // A page of 1000 lines with 110 characters comes to about 111,000, so the limit of 200,000 falls
  // within the second page and the third is not included.
  const full = Array<string>(1000).fill('x'.repeat(110))
  const long = await textOf([full, full, ['Never read']])
  expect(long.indexOf('\n\n(Only')).toBe(200_000)
})

test('a PDF without text, or that is none, is refused by its name', async () => {
  await expect(resolvePdfs([pdfOf([[' ']])])).rejects.toThrow(
    'paper.pdf has no text to read (it may be scanned pages). Try sending the pages as images instead.',
  )
  const broken: Attachment = { kind: 'pdf', name: 'broken.pdf', data: 'AAAA' }
  // One unreadable PDF rejects the whole call, even beside a good note.
  await expect(resolvePdfs([note, broken])).rejects.toThrow(
    "broken.pdf couldn't be read. It may be damaged or password-protected.",
  )
})
