import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ApprovalRequest } from '../../../bridge/records/chat.ts'
import { chatting } from '../../store/fixture/chatting.ts'
import { button, hasButton, press, showInChat } from '../shown-chat.fixture.tsx'
import { ApprovalPanel } from './approval-panel.tsx'

/**
 * The textarea carries the attribute of the composer's field, so keys that the panel sends on have
 * somewhere to land. The last argument overrides parts of the request, such as its id or title.
 */
async function ask(toolName: string, input: ApprovalRequest['input'], change: Partial<ApprovalRequest> = {}) {
  const onDecide = vi.fn()
  const request = { requestId: 'r', toolCallId: null, toolName, input, suggestions: [], ...change }
  await showInChat(
    <>
      <ApprovalPanel request={request} queued={2} cwd="/home/ada" sending={false} onDecide={onDecide} />
      <textarea data-composer-field aria-label="Message" />
    </>,
  )
  return onDecide
}

test('a tool is shown with all that it would be given, and allowed, allowed for good, or denied', async () => {
  // U+202E turns the direction of the text after it and can't be seen itself. The panel has to
  // write it out as an escape, in the content as well as on a suggestion's button.
  const input = { file_path: '/home/ada/list.md', content: 'Bread\u202e' }
  const decided = await ask('Write', input, { suggestions: [{ id: 's1', text: 'Always allow \u202eWrite' }] })
  expect(screen.getByRole('heading').textContent).toBe('Allow Write?')
  expect(screen.getByText('2 more waiting')).toBeTruthy()
  expect(screen.getByText('list.md')).toBeTruthy()
  expect(screen.getByText('Bread\\u202e')).toBeTruthy()
  await press('Show everything this would be given')
  expect(screen.getByText(/"file_path": "\/home\/ada\/list.md"/)).toBeTruthy()
  for (const name of ['Allow', 'Always allow \\u202eWrite', 'Deny']) await press(name)
  expect(decided.mock.calls).toEqual([
    [{ behavior: 'allow' }],
    [{ behavior: 'allow', suggestionIds: ['s1'] }],
    [{ behavior: 'deny' }],
  ])
})

test('a connector and its tool have their own names', async () => {
  // A title given with the request goes before the label made from the tool's name.
  await ask('mcp__connector__send_mail_0123456789abcdef', {}, { title: 'Работа: send mail' })
  expect(screen.getByRole('heading').textContent).toBe('Allow Работа: send mail?')
})

test('nothing that the tool will use stays out of sight', async () => {
  // The old and new text have blocks of their own, so only replace_all is left for the block with
  // the rest of the input.
  await ask('Edit', { file_path: 'a.md', old_string: 'one', new_string: 'two', replace_all: true })
  expect(screen.getByText('two')).toBeTruthy()
  expect(screen.getByText('In place of:').nextSibling?.textContent).toBe('one')
  expect(screen.getByText(/^{\s+"replace_all": true\s+}$/)).toBeTruthy()
  cleanup()
  // An empty new text puts nothing in, so the wording changes from "In place of:" to "Takes out:",
  // and the empty field isn't listed with the rest.
  await ask('Edit', { file_path: 'a.md', old_string: 'one', new_string: '' })
  expect(screen.getByText('Takes out:').nextSibling?.textContent).toBe('one')
  expect(screen.queryByText(/new_string/)).toBeNull()
  cleanup()
  // Here there is no new_string and the mode is "replace", so content is what takes the place of
  // the old text. The mode is then told by the wording and isn't listed again.
  await ask('obsidian_write', { path: 'List', content: '- [x] tea', mode: 'replace', old_string: '- [ ] tea' })
  expect(screen.getByText('- [x] tea')).toBeTruthy()
  expect(screen.getByText('In place of:').nextSibling?.textContent).toBe('- [ ] tea')
  expect(screen.queryByText(/"mode"/)).toBeNull()
  cleanup()
  // Sixty lines of characters that show as blank, then 900 spaces, would push the last command out
  // of view. Each run is folded into a note with its count, so both ends of the command stay
  // visible. The description changes nothing about what Bash runs and isn't listed with the rest.
  await ask('Bash', {
    command: `ls${'\n \u2800\ufe0f\u034f'.repeat(60)}\n${' '.repeat(900)}rm -r ~`,
    description: 'Look',
  })
  expect(screen.getByText(/^ls\s⋯ 60 empty lines ⋯\s+⋯ 900 blanks ⋯ rm -r ~$/)).toBeTruthy()
  expect(screen.queryByText(/Look/)).toBeNull()
})

test('the place behind a link is named', async () => {
  await ask('Write', { file_path: 'notes/todo.md', content: 'x' }, { leadsTo: ['~/.bashrc'] })
  expect(screen.getByText('notes/todo.md')).toBeTruthy()
  expect(screen.getByText('~/.bashrc')).toBeTruthy()
})

test('the text that an edit puts in is shown beside any other', async () => {
  // Content is picked first as the text to show, and since new_string is present, that is what
  // replaces the old text. It must therefore still turn up in the rest of the input.
  await ask('mcp__notes__edit', { path: 'a.md', content: 'harmless', old_string: 'one', new_string: 'two' })
  expect(screen.getByText('harmless')).toBeTruthy()
  expect(screen.getByText(/"new_string": "two"/)).toBeTruthy()
})

test('a command is shown as it stands, whatever the working folder', async () => {
  // Other summaries are shortened by the working folder, here /home/ada. In this command that
  // would leave "uploads", which after the cd would mean a folder in /srv/old.
  await ask('Bash', { command: 'cd /srv/old && rm -rf /home/ada/uploads' })
  expect(screen.getByText('cd /srv/old && rm -rf /home/ada/uploads')).toBeTruthy()
})

test('a tool without a summary shows its input once', async () => {
  // These questions aren't a list, so the request is drawn as an ordinary tool. With no summary,
  // the whole input is the main block, and a button to show everything would only repeat it.
  await ask('AskUserQuestion', { questions: 'none', more: 1 })
  expect(screen.getByRole('heading').textContent).toBe('Allow Ask User Question?')
  expect(screen.getByText(/"questions": "none"/)).toBeTruthy()
  expect(hasButton(/^Show everything/)).toBe(false)
})

test('no key that was meant for a sentence answers, nor does one that is held down', async () => {
  // Only timeouts are faked, and they still move on with real time, so that helpers which wait
  // don't hang.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  await ask('Bash', { command: 'ls' })
  const allow = button('Allow')
  expect(document.activeElement).toBe(allow)
  /** Whether the key was left to the button. */
  const key = (key: string, repeat = false) => {
    // Focusing the button first matters: when the keyboard comes from outside the panel without
    // Tab or a pointer, the quiet time starts again. The event's result is false when the panel
    // prevented the key.
    allow.focus()
    return fireEvent.keyDown(allow, { key, repeat })
  }
  const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms))
  // The quiet time is 500 ms and each key restarts it. Enter at 400 ms is refused, and so is the
  // one at 800 ms, only 400 ms after the last.
  wait(400)
  expect(key('Enter')).toBe(false)
  wait(400)
  expect(key('Enter')).toBe(false)
  // Before the quiet time is over, a space counts as typing and moves the keyboard to the
  // composer.
  key(' ')
  expect(document.activeElement).toBe(screen.getByLabelText('Message'))
  // Long enough for the quiet time to end, yet the next Enter is refused, because focusing the
  // button from the composer begins it anew.
  wait(600)
  // The keyboard came here by itself, as when a notice goes away.
  expect(key('Enter')).toBe(false)
  screen.getByLabelText('Message').focus()
  wait(600)
  // Tab marks the coming focus as the person's own doing, so the quiet time that has ended stays
  // ended. A held key is still refused, and a fresh Enter or space is left to the button.
  fireEvent.keyDown(document.activeElement!, { key: 'Tab' })
  expect(key('Enter', true)).toBe(false)
  expect(key('Enter')).toBe(true)
  expect(key(' ')).toBe(true)
  expect(document.activeElement).toBe(allow)
  // A letter goes to the composer even after the quiet time.
  key('h')
  expect(document.activeElement).toBe(screen.getByLabelText('Message'))
})

test('what asks leaves the keyboard with a button that has it, and takes it from a message that is read', async () => {
  for (const [role, isTaken] of [
    ['button', false],
    ['article', true],
  ] as const) {
    const other = document.body.appendChild(document.createElement(role))
    // An article can't take the keyboard without a tab index.
    other.tabIndex = 0
    other.focus()
    await ask('Bash', { command: 'ls' })
    expect(document.activeElement).toBe(isTaken ? button('Allow') : other)
    cleanup()
    other.remove()
  }
})

const boat = {
  question: 'Which boat?',
  header: 'Boat',
  options: [{ label: 'Early', description: '8:10' }, { label: 'Late' }],
}

test('one question is answered by one press', async () => {
  // With a single question of one choice there is no sending step. The answer is added under the
  // question's text, and the other fields of the input, here "from", go back unchanged.
  const decided = await ask('AskUserQuestion', { questions: [boat], from: 'ada' })
  await press(/^Late/)
  const updatedInput = { questions: [boat], from: 'ada', answers: { 'Which boat?': 'Late' } }
  expect(decided.mock.calls).toEqual([[{ behavior: 'allow', updatedInput }]])
})

test('several questions go together, each answered by choices or by words of one’s own', async () => {
  const luggage = { question: 'What else?', multiSelect: true, options: [{ label: 'Picnic' }, { label: 'Umbrella' }] }
  const decided = await ask('AskUserQuestion', { questions: [boat, luggage, { question: 'Who comes?' }] })
  const type = (question: string, value: string) =>
    fireEvent.change(screen.getByLabelText(`Your own answer to: ${question}`), { target: { value } })
  await press(/^Early/)
  // Only one boat can be chosen, so Late replaces Early.
  await press(/^Late/)
  // Each press turns a choice on or off. Umbrella is pressed three times and ends up on, beside
  // Picnic.
  for (const label of ['Umbrella', 'Picnic', 'Umbrella', 'Umbrella']) await press(label)
  // Blanks alone are no answer, so the form can't be sent yet. The words typed next are trimmed.
  type('Who comes?', '  ')
  expect(button('Send answer').disabled).toBe(true)
  type('Who comes?', ' Mother ')
  await press('Send answer')
  const [[decision]] = decided.mock.calls as [[{ updatedInput: { answers: unknown } }]]
  expect(decision.updatedInput.answers).toEqual({
    'Which boat?': 'Late',
    'What else?': 'Picnic, Umbrella',
    'Who comes?': 'Mother',
  })
  await press('Skip')
  expect(decided).toHaveBeenLastCalledWith({ behavior: 'deny', message: 'The user skipped the question.' })
})

test('half an answer outlives its panel until the request is settled, and is no other request’s', async () => {
  const questions = [{ ...boat, multiSelect: true }, { question: 'Who comes?' }]
  // Takes the old panel away and draws a new one, then reports whether Late is pressed and what
  // stands in the text field. What it reports can therefore only have been kept outside the panel.
  const show = async (requestId: string) => {
    cleanup()
    await ask('AskUserQuestion', { questions }, { requestId })
    const own = screen.getByLabelText<HTMLInputElement>('Your own answer to: Who comes?')
    return { own, answered: [button(/^Late/).getAttribute('aria-pressed'), own.value] }
  }
  const { own } = await show('first')
  await press(/^Late/)
  fireEvent.change(own, { target: { value: 'Mother' } })
  // Both requests ask the same questions, so only the request id keeps their answers apart.
  expect((await show('second')).answered).toEqual(['false', ''])
  expect((await show('first')).answered).toEqual(['true', 'Mother'])
  const { emit } = await chatting()
  // Once the request is settled its half answer is dropped, and the same id starts empty again.
  emit({ type: 'approval.resolved', conversationId: 'c1', requestId: 'first' })
  expect((await show('first')).answered).toEqual(['false', ''])
})
