/*
 * Feeds handwritten markup to the parsers and compares what they read out of it. The cases cover
 * attributes and escaped characters, missing fields, blocks inside attached files, and tags that
 * never close.
 */
import { expect, test } from 'vitest'
import { isSystemAlert, parseChannelMessages, parseSkillContent, parseTaskNotifications } from './runtime-markup.ts'

test('messages of a channel are read with what came along', () => {
  const attachment =
    '<attachment kind="photo" local_path="/bot/in/cat &amp; dog.png" mime_type="image/png" size_bytes="1536" />'
  // Holds an unknown attribute, an attachment without path or usable size, words between the
  // blocks and a last block without an end. Escapes are undone once only: "&amp;lt;" becomes
  // "&lt;", not "<".
  const text = `<channel-notification source="telegram" sender_name="Bo &quot;B&quot;" x="1">
${attachment}<attachment size_bytes="0">
Tea &amp;lt; coffee &lt;3
</channel-notification>
between
<channel-notification sender_name="">Again</channel-notification><channel-notification>open`
  expect(parseChannelMessages(text)).toEqual([
    {
      source: 'telegram',
      sender: 'Bo "B"',
      text: 'Tea &lt; coffee <3',
      attachments: [
        { kind: 'photo', name: 'cat & dog.png', path: '/bot/in/cat & dog.png', mimeType: 'image/png', size: 1536 },
        { kind: 'file', name: 'attachment' },
      ],
    },
    { source: 'channel', text: 'Again', attachments: [] },
  ])
})

const task = (fields: string) => `<task-notification>\n<task-id>1</task-id>${fields}</task-notification>`

test('the outcome of a background task is read with what it saved', () => {
  const summary = '<summary>External tool generate_image finished</summary>'
  // The path keeps its inner space, loses the one at its end, and its ending matches in capitals
  // too.
  const result = '<result>It&apos;s done &amp;gt;\nimage saved as: /p/Fox one.PNG \n</result>'
  expect(parseTaskNotifications(task(`<status> completed </status>${summary}${result}`) + task(''))).toEqual([
    {
      status: 'completed',
      summary: 'External tool generate_image finished',
      result: "It's done &gt;\nimage saved as: /p/Fox one.PNG",
      toolName: 'generate_image',
      image: '/p/Fox one.PNG',
    },
    { status: '', summary: '', result: '' },
  ])
  expect(parseTaskNotifications(task('<result>Audio saved as: /p/a.mp3</result>'))).toMatchObject([
    { audio: '/p/a.mp3' },
  ])
})

test('a skill stands at the start of a message', () => {
  // White space may come before the skill. Its name is unescaped, while its content stays as
  // written.
  const skill = '\n<skill_content name="a &quot;b&quot;">\n# Use &lt;it&gt;\n</skill_content>\n Now go. '
  expect(parseSkillContent(skill)).toEqual({ name: 'a "b"', content: '# Use &lt;it&gt;', rest: 'Now go.' })
  expect(parseSkillContent(`Look: ${skill}`)).toBeUndefined()
})

test('a log that the person attached is nobody else speaking', () => {
  // Both kinds of block are complete here; only the attached file around them keeps them from
  // being read.
  const inside = `${task('<status>completed</status>')}\n<channel-notification source="x">Hi</channel-notification>`
  const message = `What is this?\n\n<attached-file name="a.log">\n${inside}\n</attached-file>`
  expect([parseTaskNotifications(message), parseChannelMessages(message)]).toEqual([[], []])
})

test('only a message that is nothing but an alert counts as one', () => {
  // The second fails because of the ">" inside, the third because of the word in front.
  const alerts = [
    ' <system-alert>Stop.</system-alert> ',
    '<system-alert>a > b</system-alert>',
    'So <system-alert>a</system-alert>',
  ]
  expect(alerts.map(isSystemAlert)).toEqual([true, false, false])
})

test('markup that never closes is read in no time', () => {
  // CPU time is counted in microseconds, so the limit is half a second. Reading has to stop at the
  // first tag without an end; searching the rest again for each of the 20,000 tags would add up.
  const began = process.cpuUsage()
  parseChannelMessages('<channel-notification>'.repeat(20_000))
  parseTaskNotifications('<task-notification>'.repeat(20_000))
  expect(process.cpuUsage(began).user).toBeLessThan(500_000)
})
