import { expect, test } from 'vitest'
import type { Attachment } from '../records/chat.ts'
import {
  GIF_FRAMES_NAME,
  gifTag,
  inWords,
  messageText,
  parseUserText,
  withChannelWords,
  withoutAttachedFiles,
} from './message-markup.ts'

const file = (name: string, text: string): Attachment => ({ kind: 'text', name, text })
const image = (name: string): Attachment => ({ kind: 'image', name, mediaType: 'image/png', data: 'AAAA' })

test('a message is read back as it was written', () => {
  const gif = gifTag('"Cats" & <dogs>', 'https://media.example/a?b=1&c=2')
  const whole = messageText(`Look\n${gif}`, [
    file('a "b" & <c>.md', '# Hi\n\n<b>bold</b> &amp;'),
    { kind: 'pdf', name: 'd.pdf', data: 'AAAA' },
    image('two\r\nlines.png'),
  ])
  expect(whole).toBe(
    [
      'Look\n<sent-gif title="&quot;Cats&quot; &amp; &lt;dogs>" url="https://media.example/a?b=1&amp;c=2" />',
      '<attached-file name="a &quot;b&quot; &amp; &lt;c>.md">\n# Hi\n\n<b>bold</b> &amp;\n</attached-file>',
      '<attached-file name="d.pdf">\n\n</attached-file>',
      '<attached-image name="two lines.png" />',
    ].join('\n\n'),
  )
  expect(parseUserText(whole)).toEqual({
    text: 'Look',
    files: [
      { name: 'a "b" & <c>.md', text: '# Hi\n\n<b>bold</b> &amp;' },
      { name: 'd.pdf', text: '' },
    ],
    images: ['two lines.png'],
    gifs: [{ title: '"Cats" & <dogs>', url: 'https://media.example/a?b=1&c=2' }],
  })
  expect(parseUserText(messageText('', [image('a.png')]))).toMatchObject({ text: '', images: ['a.png'] })
})

test('markup in an attached file is not the message’s own', () => {
  const log = `${gifTag('a', 'b')}\n<attached-image name="c" />`
  const whole = messageText('Why?', [file('chat.log', log)])
  expect(parseUserText(whole)).toEqual({ text: 'Why?', files: [{ name: 'chat.log', text: log }], images: [], gifs: [] })
  expect(withoutAttachedFiles(whole).trim()).toBe('Why?')
})

test('a message that is only quoted names what goes with it', () => {
  expect(inWords(messageText('Look', [image('sea.png'), file('a.md', '# Hi')]))).toBe('Look\n(sea.png)\n(a.md) # Hi')
  expect(inWords(messageText(gifTag('A "cat"', 'b'), [image(GIF_FRAMES_NAME)]))).toBe('GIF: A "cat"')
})

test('a message from a channel is told in words', () => {
  const body = 'Look &lt;3\n<attachment kind="image" name="cat.png" local_path="/a.png" />'
  const whole = `<channel-notification source="telegram" sender_name="Ana &amp; Bo">\n${body}\n</channel-notification>`
  expect(withChannelWords(whole)).toBe('Ana & Bo: Look <3\n(cat.png)')
})

test.each(['<channel-notification>', '<channel-notification ', '<attached-file name="a">'])(
  'a text with %s over and over is read quickly',
  opening => {
    const whole = `${opening.repeat(1_000_000 / opening.length)}</channel-notification></attached-file>`
    const began = process.cpuUsage()
    withChannelWords(withoutAttachedFiles(whole))
    expect(process.cpuUsage(began).user).toBeLessThan(2_000_000)
  },
)
