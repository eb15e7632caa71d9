/*
 * Feeds made-up files to the attachment actions of a started store and checks what is attached,
 * what is refused and how the notice words it. The files are built byte by byte, because their
 * content and not their name or type decides what they are. Other tests hold a read or a reply
 * open to change the composer in between, and the last one replaces the browser's drawing
 * functions to see when a picture is redrawn.
 */
import { expect, test, vi } from 'vitest'
import { sampleChat } from '../fixture/bridge.ts'
import { chatting } from '../fixture/chatting.ts'
import { settled } from '../fixture/store.ts'

const KB = 1024
/**
 * The opening bytes for a file of each type. A type that isn't listed gets filler only, as the
 * "drawing.svg" below does.
 */
const HEADS: Record<string, string> = { 'image/png': '\x89PNG\r\n\x1a\n', 'image/gif': 'GIF89a' }
/**
 * Each character becomes exactly one byte, which holds for codes up to 255. Passing the string to
 * File directly would encode it as UTF-8 and turn "\x89" into two bytes.
 */
const bytes = (text: string) => Uint8Array.from(text, character => character.charCodeAt(0))
/**
 * The size counts the opening bytes too: a PNG of the default 9 is its 8 opening bytes and one
 * "x".
 */
const file = (name: string, type: string, size = 9) =>
  new File([bytes((HEADS[type] ?? '').padEnd(size, 'x'))], name, { type })

test('files are read in their order, and each that cannot go is named', async () => {
  const { get } = await chatting()
  await get().addAttachments([
    file('', 'image/png'),
    file('big.png', 'image/png', 5 * KB * KB + 1),
    new File(['# Notes'], 'notes.MD'),
    file('notes', ''),
    file('paper.pdf', ''),
    // Few enough bytes, but more characters than a message takes.
    file('long.txt', 'text/plain', 200_001),
    file('drawing.svg', 'image/svg+xml'),
  ])
  // A picture without a name gets one, and the ending of "notes.MD" counts in capitals too. The
  // file "notes" has neither type nor ending and is refused, though its content is plain letters.
  expect(get().attachments.c1).toEqual([
    { kind: 'image', name: 'pasted-image.png', mediaType: 'image/png', data: btoa('\x89PNG\r\n\x1a\nx') },
    { kind: 'text', name: 'notes.MD', text: '# Notes' },
    { kind: 'pdf', name: 'paper.pdf', data: btoa('x'.repeat(9)) },
  ])
  const others = "can't be attached. Images (PNG, JPEG, GIF, WebP), PDFs and text files work."
  expect(get().notice).toBe(
    `big.png is too big (images can be up to 5 MB). notes ${others} long.txt is too big (text files can be up to 200 KB). drawing.svg ${others}`,
  )

  // Three are held and ten come, so the first five of the new ones fill the places up to eight and
  // the rest are left out.
  await get().addAttachments(Array.from({ length: 10 }, (_, index) => file(`${index}.txt`, 'text/plain')))
  const names = get().attachments.c1?.map(({ name }) => name)
  expect(names?.slice(2)).toEqual(['paper.pdf', '0.txt', '1.txt', '2.txt', '3.txt', '4.txt'])
  expect(get()).toMatchObject({ attachmentReads: 0, notice: 'Up to 8 attachments per message.' })
  get().removeAttachment(1)
  expect(get().attachments.c1).toHaveLength(7)
})

test('a file is what its bytes say, whatever its name and its encoding', async () => {
  const { get } = await chatting()
  // Puts the two-byte mark in front and a zero byte after each character, which is little-endian
  // UTF-16 for codes up to 255.
  const utf16 = (text: string) => `\xff\xfe${text.replace(/./gs, '$&\0')}`
  await get().addAttachments([
    new File([bytes('\x89PNG\r\n\x1a\n')], 'holiday.jpg', { type: 'image/jpeg' }),
    new File(['Just words'], 'fake.png', { type: 'image/png' }),
    new File([bytes('Gr\xfc\xdfe aus K\xf6ln')], 'latin.txt', { type: 'text/plain' }),
    new File([bytes(utf16('Gr\xfc\xdfe'))], 'notepad.csv', { type: 'text/csv' }),
    new File(['\ufeffGrüße'], 'marked.txt', { type: 'text/plain' }),
    new File([bytes('\0\0\0\x18ftypheic'.padEnd(300 * KB, '\x01'))], 'phone.jpg', { type: 'image/jpeg' }),
  ])
  // The picture named .jpg is stored as PNG and the text named .png as text. The three last ones
  // show that the encoding is recognised and that a leading mark is not kept.
  expect(get().attachments.c1).toMatchObject([
    { kind: 'image', name: 'holiday.jpg', mediaType: 'image/png' },
    { kind: 'text', name: 'fake.png', text: 'Just words' },
    { text: 'Grüße aus Köln' },
    { text: 'Grüße' },
    { text: 'Grüße' },
  ])
  expect(get().notice).toMatch(/^phone.jpg can't be attached/)
})

test('a file belongs to the composer that it was picked for', async () => {
  const { get, replies, write } = await chatting()
  // Not awaited, so the composer changes while the file is still being read.
  const reading = get().addAttachments([file('a.txt', 'text/plain')])
  expect(get().attachmentReads).toBe(1)
  get().openChat('main:anna')
  // The count falls when the chat changes, not when the read ends, so the new composer never waits
  // for a file of the old one.
  expect(get().attachmentReads).toBe(0)
  await reading
  expect(get().attachments).toEqual({})
  expect(get()).toMatchObject({ attachmentReads: 0, notice: null })

  // A new chat takes its composer along when it opens.
  get().openChat(null)
  // Holding the reply back keeps the new chat unopened while a file is picked for its composer.
  const made = Promise.withResolvers<ReturnType<typeof sampleChat>>()
  replies.sendMessage = () => made.promise
  await write('first')
  const slow = Promise.withResolvers<Blob>()
  const late = file('b.txt', 'text/plain')
  // The read goes through slice, so replacing it keeps the file unfinished until after the chat
  // has opened.
  late.slice = () => ({ arrayBuffer: async () => (await slow.promise).arrayBuffer() }) as Blob
  void get().addAttachments([late])
  made.resolve(sampleChat('c2'))
  await settled()
  slow.resolve(new Blob(['b']))
  await vi.waitFor(() => expect(get().attachmentReads).toBe(0))
  // The file was picked before "c2" existed and still ends up there, because the composer went
  // along with the new chat.
  expect(get()).toMatchObject({ activeId: 'c2', attachmentReads: 0, attachments: { c2: [{ name: 'b.txt' }] } })
})

test('an unreadable file, as a folder is, says so, and the others are attached', async () => {
  const { get } = await chatting()
  const broken = file('a.txt', 'text/plain')
  // Throws at once instead of giving a rejected promise, and the read must cope with that as well.
  broken.slice = () => {
    throw new Error('Gone.')
  }
  await get().addAttachments([broken, file('b.txt', 'text/plain')])
  expect(get()).toMatchObject({
    attachmentReads: 0,
    attachments: { c1: [{ name: 'b.txt' }] },
    notice: 'An attachment could not be read. Please choose it again.',
  })
})

// Each row gives the type, the size in KB, the width, the height and the size drawn, or null if
// the file goes unchanged. The 699 KB picture stays as it is despite its 3000 pixels, and the GIF
// is never redrawn. The 1500 KB one is redrawn at its own size, to save bytes only. In the 800 KB
// one the longer side becomes 1568, and 2000 × 1568 / 3000 gives 1045.
test.each([
  ['image/png', 699, 3000, 2000, null],
  ['image/png', 1000, 1000, 800, null],
  ['image/png', 1500, 1000, 800, [1000, 800]],
  ['image/png', 800, 3000, 2000, [1568, 1045]],
  ['image/gif', 3000, 3000, 2000, null],
])('a picture is made smaller when that helps (%s, %d KB, %d by %d)', async (type, size, width, height, drawn) => {
  const sizes: number[][] = []
  const close = vi.fn()
  // Nothing is really decoded: the bitmap takes its measures from the row, and the canvas notes
  // each size it is made with.
  vi.stubGlobal('createImageBitmap', async () => ({ width, height, close }))
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      width: number
      height: number
      constructor(width: number, height: number) {
        this.width = width
        this.height = height
        sizes.push([width, height])
      }
      getContext = () => ({ fillRect() {}, drawImage() {} })
      convertToBlob = async ({ type }: { type: string }) => new Blob(['jpg'], { type })
    },
  )
  const { get } = await chatting()
  await get().addAttachments([file('a', type, size * KB)])
  expect(sizes).toEqual(drawn ? [drawn] : [])
  // "anBn" is "jpg" in base64, so the data comes from the canvas and not from the file.
  expect(get().attachments.c1).toMatchObject([drawn ? { mediaType: 'image/jpeg', data: 'anBn' } : { mediaType: type }])
  if (drawn) expect(close).toHaveBeenCalled()
})
