// Reports of work in the background, and the person's answers to questions that the runtime put, stand in a chat as a
// user's message in the runtime's markup.
import { fieldsOf, textOf } from '../is-record.ts'
import { parseJson } from '../parse-json.ts'

const OPENING = '<task-notification>'
const CLOSING = '</task-notification>'

/** Such a message in words; null for any other, as one in which the person quotes a report. */
export function readRuntimeNotice(text: string): { words: string; isAnswer: boolean } | null {
  const blocks = text.split(CLOSING).map(block => block.trim())
  if (blocks.pop() !== '' || blocks.length === 0 || !blocks.every(block => block.startsWith(OPENING))) return null
  const answers = blocks.map(answersOf)
  return {
    words: blocks.map((block, place) => answers[place] || reportOf(block)).join('\n\n'),
    isAnswer: answers.every(answer => answer !== ''),
  }
}

function answersOf(block: string): string {
  const { answers, status } = fieldsOf(parseJson(element(block, 'ask-user-question-response')))
  if (status === 'dismissed') return '(The questions were skipped.)'
  const lines = Object.entries(fieldsOf(answers)).map(
    ([question, answer]) => `- ${question}\n  Answer: ${textOf(answer)}`,
  )
  return lines.join('\n')
}

const reportOf = (block: string) => [element(block, 'summary'), element(block, 'result')].filter(Boolean).join('\n\n')

function element(block: string, name: string): string {
  const start = block.indexOf(`<${name}>`)
  const end = block.indexOf(`</${name}>`, start)
  if (start === -1 || end === -1) return ''
  const content = block.slice(start + name.length + 2, end).trim()
  return content.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&')
}
