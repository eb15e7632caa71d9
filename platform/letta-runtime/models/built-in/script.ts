// Plays a script that stands in the person's message, so that every hard case can be brought about on purpose.
// Only with BUILT_IN_SCRIPTS=1 in the environment. A script is made of lines that begin with "!"; the rest of the
// message is ignored. They are played from top to bottom:
//
//   !say Hello there.              streams the text word by word; "\n" makes a line break
//   !say Saved: $result            $result is the text of the last tool result, $results of all since the message
//   !think It may rain.            the same as a thought
//   !stream 1000 5                 1,000 pieces "word1 ", "word2 " …, one every 5 ms (0: as fast as can be)
//   !pause 300                     nothing for 300 ms
//   !until /tmp/go                 nothing until this file is there
//   !call Read {"file_path":"a"}   calls a tool by name; calls on neighbouring lines go out together
//   !call WebSearch {"query":"x"} => Three hits      the tool isn't run: this is its result ("=!" for a failed one)
//   !ask Write {"path":"a"} => Done                  the same, after the person has allowed it
//   !usage 5000 20                 reports 5,000 tokens of context read and 20 written
//   !retry 2 Overloaded            the first two tries break off here with that failure, the third goes on
//   !fail No credit left           the answer ends with that failure
//   !notice <system-alert>Hi</system-alert>          a message of the runtime's own follows; behind the last call
//   !decide {"kind":"notice"}     says nothing here; see data-answers.ts
//   !silent                        nothing more, until the turn is stopped
//   !drop                          every client loses its socket; the turn goes on
//   !exit 1                        the runtime's process ends on the spot with that code
//
// After the results of its calls the script goes on below them. It reads its place from the transcript, so it may be
// continued after a restart and can be summarised away like any message.
import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { StoredMessage } from '../../store/store.ts'
import { type ModelEvent, ModelFailure, type ModelRequest, plainText } from '../model.ts'

interface Line {
  word: string
  rest: string
}

export interface Stage {
  dropSockets(): void
}

export const hasScript = (message: StoredMessage | undefined) =>
  message?.role === 'user' &&
  /^!(?:say|think|stream|pause|until|call|ask|usage|retry|fail|silent|drop|exit|notice)\b/m.test(plainText(message))

const lines = (text: string): Line[] =>
  [...text.matchAll(/^!(\w+)[ \t]*(.*)$/gm)].map(([, word, rest]) => ({ word: word!, rest: rest!.trim() }))

const isCall = (line: Line | undefined) => line?.word === 'call' || line?.word === 'ask'

/** The script cut behind each group of calls: one part for each answer of the model. */
function answers(script: Line[]): Line[][] {
  const parts: Line[][] = [[]]
  script.forEach((line, index) => {
    parts.at(-1)!.push(line)
    if (isCall(line) && !isCall(script[index + 1])) parts.push([])
  })
  return parts
}

export async function* playScript(request: ModelRequest, from: number, stage: Stage): AsyncGenerator<ModelEvent> {
  const { messages, signal, attempt } = request
  const since = messages.slice(from + 1)
  const results = since.filter(message => message.role === 'toolResult').map(plainText)
  const fill = (text: string) =>
    text
      .replaceAll('\\n', '\n')
      .replaceAll('$results', results.join('\n'))
      .replaceAll('$result', results.at(-1) ?? '')
  const answered = since.filter(message => message.role === 'assistant').length
  const part = answers(lines(plainText(messages[from]!)))[answered] ?? []

  for (const { word, rest } of part) {
    signal.throwIfAborted()
    switch (word) {
      case 'say':
      case 'think':
        for (const [piece] of fill(rest).matchAll(/\s*\S+\s*?/g)) {
          yield { type: word === 'say' ? 'text' : 'thinking', text: piece }
          await wait(2, undefined, { signal })
        }
        break
      case 'stream': {
        const [count = 1, pause = 0] = rest.split(/\s+/).map(Number)
        for (let index = 1; index <= count; index++) {
          yield { type: 'text', text: `word${index} ` }
          if (pause > 0) await wait(pause, undefined, { signal })
          signal.throwIfAborted()
        }
        break
      }
      case 'pause':
        await wait(Number(rest), undefined, { signal })
        break
      case 'until':
        while (!existsSync(rest)) await wait(10, undefined, { signal })
        break
      case 'call':
      case 'ask':
        yield { ...call(rest, since.length), ...(word === 'ask' && { asks: true }) }
        break
      case 'usage': {
        const [input = 0, output = 0] = rest.split(/\s+/).map(Number)
        yield { type: 'usage', input, output }
        break
      }
      case 'retry': {
        const [, times = '1', reason = ''] = /^(\d+)\s*(.*)$/.exec(rest) ?? []
        if (attempt < Number(times)) {
          throw new ModelFailure(reason || 'The model is overloaded.', { retryable: true, retryAfter: 20 })
        }
        break
      }
      case 'fail':
        throw new ModelFailure(rest || 'The model failed.')
      case 'silent':
        await wait(2 ** 31 - 1, undefined, { signal })
        break
      case 'notice':
        yield { type: 'notice', text: fill(rest) }
        break
      case 'drop':
        stage.dropSockets()
        break
      case 'exit':
        process.exit(Number(rest || 1))
    }
  }
}

let callCount = 0

function call(text: string, place: number): ModelEvent & { type: 'toolCall' } {
  const [, name = '', rest = ''] = /^(\S+)\s*(.*)$/.exec(text) ?? []
  const [, input = '', sign, result = ''] = /^(.*?)(?:\s*(=>|=!)\s*(.*))?$/.exec(rest) ?? []
  return {
    type: 'toolCall',
    id: `call-${process.pid.toString(36)}-${Date.now().toString(36)}-${place}-${++callCount}`,
    name,
    arguments: parse(input),
    ...(sign && { result: { text: result.replaceAll('\\n', '\n'), isError: sign === '=!' } }),
  }
}

function parse(input: string): Record<string, unknown> {
  if (input === '') return {}
  try {
    return JSON.parse(input)
  } catch {
    throw new ModelFailure(`The script's arguments are not JSON: ${input}`)
  }
}
