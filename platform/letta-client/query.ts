/*
 * Asks a model one question in a hidden conversation and checks that the answer is JSON of the
 * wanted shape. Nothing is sent until the returned `stream` is read, because a generator runs on
 * demand; until the conversation exists, `conversationId()` gives undefined. `interrupt` and
 * `close` share `givenUp` and `session` with the generator, so they work at whatever point it has
 * reached.
 */
import { z } from 'zod'
import { parseJson } from '../../ground/parse-json.ts'
import type {
  AgentClient,
  PermissionCallback,
  Query,
  QueryMessage,
  QueryOptions,
  Session,
  StreamMessage,
} from './contract.ts'
import { Transcript } from './transcript.ts'

type Result = Extract<StreamMessage, { type: 'result' }>

export function ask(client: AgentClient, options: QueryOptions): Query {
  const { prompt, model, systemPrompt, name, parentAgentId, outputSchema, canUseTool = denyAndEnd } = options
  // Converted here and not in the generator, so a schema that zod can't convert throws from `ask`
  // itself.
  const output = z.fromJSONSchema(outputSchema)
  const system = `${systemPrompt}\n\nAnswer with JSON alone that fits this schema:\n${JSON.stringify(outputSchema)}`
  let conversationId: string | undefined
  let session: Session | undefined
  let givenUp = false

  async function* stream(): AsyncGenerator<QueryMessage> {
    const fields = { summary: name, model, system, hidden: true }
    conversationId = (await client.conversations.create(parentAgentId, fields)).id
    // While the conversation is being created there is no session to abort. The flag is what stops
    // the work then, and again before the prompt is sent.
    if (givenUp) return
    session = client.resumeSession(conversationId, {
      permissionMode: 'strict',
      allowedTools: [],
      tools: [],
      canUseTool,
    })
    await session.ready()
    if (givenUp) return
    await session.send(prompt, { otid: crypto.randomUUID() })
    const transcript = new Transcript()
    for await (const message of session.stream()) {
      if (message.type === 'result') yield resultOf(message, transcript, output)
      else {
        // Drops the text of the failed attempt, which could otherwise be taken for the answer.
        if (message.type === 'retry') transcript.reset()
        transcript.apply(message)
        yield message
      }
    }
  }

  return {
    stream: stream(),
    conversationId: () => conversationId,
    async interrupt() {
      givenUp = true
      await session?.abort()
    },
    async close() {
      givenUp = true
      await session?.close()
    },
  }
}

const denyAndEnd: PermissionCallback = async () => ({
  behavior: 'deny',
  message: 'This query cannot use tools.',
  interrupt: true,
})

function resultOf({ success, error, errorDetail }: Result, transcript: Transcript, output: z.ZodType): QueryMessage {
  if (!success) return { type: 'result', success, error: errorDetail ?? error, errorCode: 'turn_failed' }
  const answers = transcript.rows().flatMap(row => (row.kind === 'assistant' ? [row.text] : []))
  // The last assistant row counts. A code block is unwrapped only if it is the whole text: a
  // fenced `{"a":1}` becomes `{"a":1}`, but with a sentence before the fence the text stays as it
  // was.
  const structuredOutput = jsonIn(answers.at(-1) ?? '')
  // The caller gets the value as the model wrote it; zod's own result is used only as a verdict.
  if (output.safeParse(structuredOutput).success) return { type: 'result', success, structuredOutput }
  const reason = 'The model’s answer was not what was asked for.'
  return { type: 'result', success: false, error: reason, errorCode: 'invalid_output' }
}

/** Many models put their JSON into a code block, whatever they are told. */
const jsonIn = (text: string) => parseJson(text.replace(/^\s*```(?:json)?[^\S\n]*\n([\s\S]*?)\n```\s*$/, '$1'))
