/*
 * Draws single rows against a store with a scripted bridge and compares the words, roles, links or
 * markup that reach the page. Most tests go through show, which starts a store, renders
 * TranscriptRow and waits until pending work has settled. The tables hold a row and the exact text
 * expected of it, so a changed label, or a word too many, fails them. Rows of the user side come
 * first, then tool calls and questions, then assistant text with its Markdown and its links.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { GIF_FRAMES_NAME, messageText } from '../../../bridge/chat/message-markup.ts'
import type { Replies } from '../../store/fixture/bridge.ts'
import { settled, startedStore } from '../../store/fixture/store.ts'
import type { ShownRow, ShownUserRow, ToolRow } from '../../store/rows/rows.ts'
import { prepareAskUserQuestionNotif } from '../../store/sending/question-answers.ts'
import { StoreProvider } from '../../store/use-app-store.tsx'
import { MDContent } from '../markdown/md-content.tsx'
import { showInChat } from '../shown-chat.fixture.tsx'
import { TranscriptRow, type TranscriptRowProps } from './transcript-row.tsx'

/**
 * Starts a fresh store for each call, with replies standing in for answers of the bridge, and
 * hands back the store's tools beside the container. The text is a function, so a test can read it
 * again after a click. Given props come after row and cwd and so win over them.
 */
async function show(row: ShownRow, props: Partial<TranscriptRowProps> = {}, replies: Replies = {}) {
  const scripted = await startedStore(replies)
  const { container } = render(
    <StoreProvider bridge={scripted.bridge} store={scripted.store}>
      <TranscriptRow row={row} cwd="/home/p" {...props} />
    </StoreProvider>,
  )
  // Lets promises begun by the first render finish inside act, so that what they change is drawn
  // before anything is compared.
  await act(settled)
  return { ...scripted, text: () => container.textContent, container }
}

/**
 * Fields in more come last and replace the defaults, such as a source or images.
 */
const user = (text: string, more: Partial<ShownUserRow> = {}): ShownUserRow => ({
  kind: 'user',
  key: 'u',
  text,
  ...more,
})
/**
 * Without content the call has no result at all, which is how an unanswered call looks. An empty
 * string still makes a result, as for the finished command below whose output is ''.
 */
const tool = (toolName: string, toolInput: unknown, content?: string, isError = false): ToolRow => ({
  kind: 'tool_call',
  key: 't',
  toolCallId: 'call-1',
  toolName,
  toolInput,
  status: 'complete',
  ...(content !== undefined && { result: { content, isError } }),
})

const questions = [
  {
    question: 'Which boat?',
    header: 'Boat',
    options: ['Early', 'Late'].map(label => ({ label, description: label })),
  },
]
/**
 * The escaped sign has to come out as "Hi <3" in the rows below.
 */
const channel = '<channel-notification source="discord">Hi &lt;3</channel-notification>'
/**
 * An empty status stands for a task whose end isn't known: it reads as "Didn't finish", while
 * completed reads as "Finished".
 */
const task = (status: string, summary = '') =>
  `<task-notification><status>${status}</status><summary>${summary}</summary></task-notification>`

// Markup counts as a notice only when it is the message. With words around it, as in "What is …?",
// the same markup is shown as typed, and inside an attached file only the file's name appears. The
// source is looked at before the markup: a channel text from the controller reads as an automatic
// follow-up. The text of neighbouring elements is joined without a space, hence 'BoatEarly' for
// the header Boat and the answer Early.
test.each<[string, ShownUserRow, string]>([
  [
    'a follow-up before a channel',
    user(channel, { source: 'controller' }),
    'Automatic follow-up · app controller, not you',
  ],
  ['an alert', user('<system-alert>Stop</system-alert>'), 'Legacy control text · origin unverified'],
  ['an answer', user(prepareAskUserQuestionNotif('q', questions, { 'Which boat?': 'Early' })), 'BoatEarly'],
  ['a skipped question', user(prepareAskUserQuestionNotif('q', questions, null)), 'You skipped the questions.'],
  [
    'a skill and a channel',
    user(`<skill_content name="sail">Wind</skill_content>${channel}`),
    'Loaded the skill · sailShowvia DiscordHi <3',
  ],
  [
    'a finished task',
    user(task('completed', 'External tool generate_image done')),
    'Finished in the background · Made an image',
  ],
  ['a lost task', user(task('')), "Didn't finish in the background · A task"],
  ['a quoted task', user(`What is ${task('completed')}?`), `What is ${task('completed')}?`],
  ['a quoted task and then a question', user(`${task('')} Why?`, { otid: 'o' }), `${task('')} Why?`],
  ['a quoted channel', user(`Who wrote ${channel}`), `Who wrote ${channel}`],
  ['an attached log', user(messageText('See', [{ kind: 'text', name: 'a.log', text: channel }])), 'Seea.log'],
  ['markup of the page', user('<b>Hi</b>'), '<b>Hi</b>'],
  ['a GIF from anywhere', user('<sent-gif title="Cat" url="https://example.org/a.gif" />'), 'Cat'],
])('a message of the user side may be %s', async (_, row, words) => {
  const { text, container } = await show(row)
  expect(text()).toBe(words)
  // The GIF's address lies elsewhere, so its title stands for it and no picture element is made.
  // The same holds for HTML typed by the person.
  expect(container.querySelector('img')).toBeNull()
})

test('pictures that go out are shown once, and the frames of a GIF never', async () => {
  const image = (name: string) => ({ kind: 'image' as const, name, mediaType: 'image/png' as const, data: 'AAAA' })
  const gif = '<sent-gif title="Cat" url="https://example.org/a.gif" />'
  // Two pictures go out, the second under the name kept for a GIF's frames. Both are in the
  // message text and in images, so a row that drew from each would show the sea twice.
  const sent = [image('sea.png'), image(GIF_FRAMES_NAME)]
  const { text } = await show(user(messageText(gif, sent), { images: sent }))
  // The whole list is compared, so a second copy or the frames would fail it.
  expect(screen.getAllByRole('img').map(picture => picture.getAttribute('alt'))).toEqual(['sea.png'])
  expect(text()).toBe('Cat')
})

// The words follow the evidence. Without a result a channel message reads "Delivery unconfirmed",
// or "Sending…" while it is pending; a failed result gives the reason. Both spellings of the
// channel tool are covered. In the first row the path /home/p/a shrinks to a, since /home/p is the
// cwd that show passes, and the GIF from elsewhere shows its query, not its link.
test.each<[string, ToolRow, Partial<TranscriptRowProps>, string]>([
  ['done', tool('Bash', { command: 'ls /home/p/a' }, ''), {}, 'Ran a commandls a'],
  ['a connector', tool('mcp__git_hub__create_issue', {}, 'ok'), {}, 'Create issue (git hub)'],
  [
    'a GIF from elsewhere',
    tool('send_gif', { query: 'cat' }, 'GIF link: https://example.org/a.gif'),
    {},
    'Sent a GIFcat',
  ],
  [
    'being sent',
    { ...tool('MessageChannel', { channel: 'telegram', chat_id: 1, message: 'On *my* way' }), status: 'running' },
    { channelPending: true },
    'via Telegram · Sending…On my wayAttempt details',
  ],
  ['sent to nobody knows whom', tool('MessageChannel', { message: 'Hi' }), {}, 'Delivery unconfirmedHiAttempt details'],
  [
    'a send that was cut off',
    tool('MessageChannel', { channel: 'discord', message: 'Hi' }, 'Delivery unconfirmed: the send was cut off', true),
    {},
    'via Discord · Delivery unconfirmedHiAttempt details',
  ],
  [
    'a reaction that failed',
    tool('message_channel', { channel: 'discord', action: 'react', emoji: '+1' }, 'No such chat', true),
    {},
    "via Discord · Channel attempt failed · Reaction attempt+1Didn't go through: No such chatAttempt details",
  ],
])('a tool call that is %s claims no more than is known', async (_, row, props, words) => {
  expect((await show(row, props)).text()).toBe(words)
})

test('a call without a result turns only while its chat runs', async () => {
  // The result is missing in both halves of this test; only progress tells a running call from one
  // that was left without an answer.
  await show(tool('Bash', {}), { progress: 'running' })
  expect(screen.getByLabelText('Running')).toBeTruthy()
  // Takes the first row off the page, since screen looks through the whole document.
  cleanup()
  await show(tool('Bash', {}))
  expect(screen.getByTitle('No result')).toBeTruthy()
  fireEvent.click(screen.getByRole('button', { name: /Asked to run a command/ }))
  // With an empty input and no result, the opened call has nothing to print.
  expect(document.querySelector('pre')).toBeNull()
})

// The tense depends on progress and result: running gives "Running", asked gives "Wants to", and a
// denied call gives "Tried to". A question put to the person is already asked while it waits, and
// a connector's call keeps its plain name.
test.each<[ToolRow, TranscriptRowProps['progress'], string]>([
  [tool('Bash', {}), 'running', 'Running a command'],
  [tool('Write', {}), 'running', 'Writing a file'],
  [tool('Bash', {}), 'asked', 'Wants to run a command'],
  [tool('Bash', {}, 'Denied by the user.', true), undefined, 'Tried to run a command'],
  [tool('ask_user_question', {}), 'asked', 'Asked you a question'],
  [tool('mcp__git__create_issue', {}), 'asked', 'Create issue (git)'],
])('%o that is %s claims nothing that has not happened', async (row, progress, words) => {
  expect((await show(row, { progress })).text()).toBe(words)
})

test('questions wait for their answer', async () => {
  // The questions travel in the call's result as JSON. The input below is left empty, so the card
  // can only have read them from there.
  const receipt = JSON.stringify({ type: 'ask_user_question', version: 2, toolCallId: 'q', questions })
  const asked = tool('AskUserQuestion', {}, receipt)
  await show(asked)
  expect(screen.getByText('Which boat?')).toBeTruthy()
  cleanup()
  // Dismissed, hence without any answers. The row gets it as a prop beside the call, whose own
  // result stays the same.
  const answer = {
    type: 'ask_user_question_response',
    version: 2,
    toolCallId: 'q',
    questions,
    status: 'dismissed',
  } as const
  expect((await show(asked, { answer })).text()).toBe("You skipped the agent's questions")
})

test('a picture that is not on this computer leaves the call and says so', async () => {
  const { text } = await show(
    tool('view_image', { path: '/far/away.png' }, 'ok'),
    {},
    {
      // A read that fails must not take the call's row with it: a sentence about the picture takes
      // its place.
      readImageFile: () => Promise.reject(new Error('That image is gone.')),
    },
  )
  expect(text()).toContain("The picture stays where the tool ran (not on this computer), so it can't be shown here.")
  cleanup()
  const made = tool('generate_image', { prompt: 'A fox' }, 'Reused.\nImage saved as: /p/fox.png')
  // Answers with the length of the path it was asked for. "/p/fox.png" has 10 characters, so a
  // source ending in 10 proves that the path was cut cleanly out of the second line of the result.
  // The name of the picture is the prompt.
  await show(made, {}, { readImageFile: path => `data:image/png;base64,${path.length}` })
  expect(screen.getByRole('img', { name: 'A fox' }).getAttribute('src')).toBe('data:image/png;base64,10')
})

test('a text that cannot be formatted is shown as it is', async () => {
  // Five thousand nested quotes are too deep to format, so the signs themselves have to appear,
  // with nothing lost.
  const nested = `${'>'.repeat(5000)} Deep`
  const { text } = await show({ kind: 'assistant', key: 'a', text: nested })
  expect(text()).toBe(nested)
})

// Each row gives a text and the exact HTML it must become. Single line ends turn into breaks, a
// lone tilde as in 7~8 stays while ~~5~~ is struck out, and stars within a word are no emphasis.
// Lists keep the numbers as written where these aren't in sequence, as in 12, 3, 4, but a list of
// nothing but 1) counts on by itself. A line of two dashes is a signature's, and three or more
// below several lines make a rule, not a heading.
test.each([
  [
    'lines that were ended',
    'Roses are **red**\nViolets too  \nHarbour Street 4',
    '<p dir="auto">Roses are <strong>red</strong><br>\nViolets too<br>\nHarbour Street 4</p>',
  ],
  [
    'ranges',
    '잠은 7~8시간, 운동은 주 3~4회, not ~~5~~',
    '<p dir="auto">잠은 7~8시간, 운동은 주 3~4회, not <del>5</del></p>',
  ],
  ['years', '1984. A novel.', '<ol start="1984" dir="ltr" style="--digits: 4;">\n<li dir="auto">A novel.</li>\n</ol>'],
  [
    'dates',
    '12. Mai\n3. Juni\n4. Juli\n\n1) a\n1) b\n1) c',
    '<ol start="12" dir="ltr">\n<li dir="auto" value="12">Mai</li>\n<li dir="auto" value="3">Juni</li>\n<li dir="auto" value="4">Juli</li>\n</ol>\n' +
      '<ol dir="ltr">\n<li dir="auto">a</li>\n<li dir="auto">b</li>\n<li dir="auto">c</li>\n</ol>',
  ],
  [
    'stars',
    '2*3*4 *is* 24, Lehrer*innen *und* Schüler*innen',
    '<p dir="auto">2*3*4 <em>is</em> 24, Lehrer*innen <em>und</em> Schüler*innen</p>',
  ],
  [
    'paths',
    String.raw`C:\Users\Ana Berg\.ssh or \\nas\_old cost \$5, C:\\Users\\.ssh`,
    String.raw`<p dir="auto">C:\Users\Ana Berg\.ssh or \\nas\_old cost $5, C:\Users\.ssh</p>`,
  ],
  [
    'indented paragraphs',
    '\tThe lamp.\n\n\t*“No.”*\n\n    ```\n    ls\n    ```',
    '<p dir="auto">The lamp.</p>\n<p dir="auto"><em>“No.”</em></p>\n<pre style="outline-offset: -2px;"><code>ls\n</code></pre>',
  ],
  [
    'examples within code',
    '1. Write:\n   ```\n   def f():\n       ```\n       f()\n       ```\n   ```\n\n~~~\n\t~~~\n~~~\nSo.',
    '<ol dir="ltr">\n<li dir="auto">Write:\n<pre style="outline-offset: -2px;"><code>def f():\n    ```\n    f()\n    ```\n</code></pre>\n</li>\n</ol>' +
      '<pre style="outline-offset: -2px;"><code>\t~~~\n</code></pre><p dir="auto">So.</p>',
  ],
  ['a list that begins', 'Ingredients:\n-', '<p dir="auto">Ingredients:<br>\n-</p>'],
  ['a signature', 'Anna Berg\n--\nBerg Design', '<p dir="auto">Anna Berg<br>\n--</p>\n<p dir="auto">Berg Design</p>'],
  [
    'the end of a letter',
    'Yours,\nAna\n---\nIs it good?',
    '<p dir="auto">Yours,<br>\nAna</p>\n<hr>\n<p dir="auto">Is it good?</p>',
  ],
  [
    'a sum',
    'Rent 900\nFood 310\n--------\nTotal 1210',
    '<p dir="auto">Rent 900<br>\nFood 310</p>\n<hr>\n<p dir="auto">Total 1210</p>',
  ],
  [
    'underlined headings',
    '**A cake**\n==========\n\nEggs\n----\nTwo.',
    '<h1 dir="auto"><strong>A cake</strong></h1>\n<h2 dir="auto">Eggs</h2>\n<p dir="auto">Two.</p>',
  ],
  ['stars in two words', 'Lehrer*innen und Schüler*innen', '<p dir="auto">Lehrer*innen und Schüler*innen</p>'],
])('%s are read as they were meant', async (_, text, html) => {
  const { container } = await show({ kind: 'assistant', key: 'a', text })
  // Compared as a string, so attributes and line ends between blocks count too.
  expect(container.querySelector('.markdown')!.innerHTML).toBe(html)
})

// Texts that Markdown would partly swallow: definitions of links that nothing but a mark uses,
// speakers' names that look like definitions, and a third cell under two headings.
test.each([
  ['the sources of a sentence', 'It is so [1].\n\n[1]: https://a.example/b "The book"\n[^2]: **Ana**, 1999'],
  ['a conversation', '[Ana]: Yes\n[Tim]: No.\n\n[Ana]: Why not?'],
  ['cells without a heading', '| Day | What |\n|-|-|\n| Monday | Choir | 18:00 |'],
])('%s are shown', async (_, text) => {
  const { container } = await show({ kind: 'assistant', key: 'a', text })
  // Only runs of letters, digits, dots and slashes are compared, so brackets and bars may vanish
  // but no word may.
  const words = (from: string) => from.match(/[\w./]+/g)
  // Tags become spaces, or the words of neighbouring cells would run together. Addresses inside
  // attributes go with the tags, so they count only where they are shown as text.
  expect(words(container.querySelector('.markdown')!.innerHTML.replace(/<[^>]+>/g, ' '))).toEqual(words(text))
})

test('the marks in a long answer lead to its sources, and all of these are listed below it', async () => {
  const [a, b] = ['https://a.example', 'https://b.example']
  // 200 paragraphs of 25 characters put 5000 between the marks and the list of their sources.
  const rest = 'And so on, for a while.\n\n'.repeat(200)
  // Three kinds of source: a bare address, one in angle brackets with a title, and a name without
  // an address.
  const text = `It is so [1][2], says [the paper][2], not [3].\n\n${rest}- [1]: ${a}\n- [2]: <${b}> "The paper"\n- [3]: Ana`
  const { container } = await show({ kind: 'assistant', key: 'a', text })
  // A mark keeps its brackets, while words with a mark lose it and become the link. [3] has no
  // address and stays plain text.
  expect(container.querySelector('p')!.textContent).toBe('It is so [1][2], says the paper, not [3].')
  const links = [...container.querySelectorAll('a')].map(link => [link.textContent, link.getAttribute('href')])
  // The entries come in the order they are written here, which is the order on the page: three
  // links in the sentence, then the two addresses in the list.
  expect(links).toEqual(Object.entries({ '[1]': a, '[2]': b, 'the paper': b, [a]: a, [b]: b }))
  expect([...container.querySelectorAll('li')].map(item => item.textContent)).toEqual([
    `[1]: ${a}`,
    `[2]: ${b} "The paper"`,
    '[3]: Ana',
  ])
})

test('a file shows the words that lead somewhere, and not where', async () => {
  // What takes long to format is shown as it is written, and on a busy machine everything takes long.
  vi.spyOn(performance, 'now').mockReturnValue(0)
  const rest = 'And so on, for a while.\n\n'.repeat(200)
  const map = `data:image/png;base64,${'A'.repeat(4000)}`
  // The brackets in the address must not end the link early; encodeURI turns them into %5B and %5D
  // in the expected href.
  const site = 'https://a.example/?is[new]=1'
  // Defined after the long text, and in lower case though the text says [Ana], since labels match
  // whatever their case.
  const below = `[badge]: badge.svg\n[site]: ${site}\n[ana]: <people/ana b.md>\n[map]: <${map}>`
  const text = `[![Built][badge]][site] by [Ana], with ![a map][map].\n\n${rest}${below}`
  // MDContent stands alone here, without the said that a chat's answer passes. So the list of
  // definitions is left out, where the test before expects it to be shown.
  const { view } = await showInChat(<MDContent text={text} />)
  const links = [...view.container.querySelectorAll('a')].map(link => [link.textContent, link.getAttribute('href')])
  // The badge is a picture from a file and isn't loaded, but its words still carry the link around
  // it. The space in the path becomes %20.
  expect(links).toEqual([
    ['Image not loaded: Built', encodeURI(site)],
    ['Ana', 'people/ana%20b.md'],
  ])
  // A picture whose data is in the text itself needs no loading and is drawn.
  expect(screen.getByRole('img', { name: 'a map' }).getAttribute('src')).toBe(map)
  expect(view.container.textContent).not.toContain('badge.svg')
})

test('links of a text do what they can, and say what they cannot', async () => {
  // One link of each kind: files, places in the app, a script, a web address without its scheme,
  // and places in this text. #letta-computers differs by one letter from the place that is known.
  const links = [
    '[a](/x.md)',
    '[b](#letta-computer)',
    '[c](#letta-computers)',
    '[d](javascript:alert(1))',
    '[e](file:///y)',
    '[f](notes/z.md)',
    '[g](z.md:12)',
    '[w](www.sea.example/boats)',
    '[h](#too-far) [i](#nowhere) said[^1]\n\n## Too far!\n\n[^1]: In the paper.',
  ]
  const { get, calls } = await show(
    { kind: 'assistant', key: 'a', text: links.join(' ') },
    {},
    {
      // Opens nothing and names the path, so the notice shows which link was followed.
      openFileLink: path => ({ opened: false, path, message: `No ${path}.` }),
      openLettaComputer: () => Promise.reject(new Error('Not here.')),
    },
  )
  // The calls counted below carry this chat's key, so a chat has to be open before the first
  // click.
  get().openChat('main:anna')
  // Clicks the link with exactly these words and returns the notice it left. A notice stays until
  // another replaces it, which is why it is cleared before the places are tried.
  const follow = async (name: string) => {
    await act(async () => {
      fireEvent.click(screen.getByText(name))
      await settled()
    })
    return get().notice
  }
  expect(await follow('a')).toBe('No /x.md.')
  expect(await follow('b')).toBe('Not here.')
  expect(await follow('c')).toContain("That's a link for Letta's own chat app")
  // Keeps its words but has no href, so there is nothing to follow.
  expect(screen.getByText('d').getAttribute('href')).toBeNull()
  expect(screen.getByText('w').getAttribute('href')).toBe('https://www.sea.example/boats')
  for (const name of ['e', 'f', 'g']) await follow(name)
  // The file links arrive as written, even with the line number in z.md:12, and b and c aren't
  // among them. The folder is /home/person, not the /home/p that the row was given.
  expect(calls('openFileLink')).toEqual(
    ['/x.md', 'file:///y', 'notes/z.md', 'z.md:12'].map(link => [link, '/home/person', 'main:anna']),
  )
  // Places in the same text.
  get().setNotice(null)
  for (const [name, place] of [
    ['h', /^Too far!$/],
    ['1', /^In the paper\./],
  ] as const) {
    // No notice means that the place was found.
    expect(await follow(name)).toBeNull()
    // Following a place moves the focus there too, so the keyboard goes on from the heading or the
    // note.
    expect(document.activeElement?.textContent?.trim()).toMatch(place)
  }
  // Without a target the click says so and does not pass in silence.
  expect(await follow('i')).toBe("That place isn't in this text.")
})
