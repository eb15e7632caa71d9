import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

interface ChatRequest {
  model: string
  messages: { role: string; content: unknown }[]
}

/** What it answers with: words, or a call of one of the tools that came with the request. */
type Answer = string | { tool: string; input: object }

/** A model server on this computer, with the interface that most of them have; it knows "small" and "large". */
export async function startModelServer(answer: (request: ChatRequest) => Answer) {
  const asked: ChatRequest[] = []
  const server = createServer(async (request, response) => {
    if (request.url === '/v1/models') {
      const models = [
        { id: 'small', context_length: 9000 },
        { id: 'large', context_length: 131_072 },
      ]
      response.end(JSON.stringify({ data: models }))
      return
    }
    const chat: ChatRequest = JSON.parse(Buffer.concat(await request.toArray()).toString())
    asked.push(chat)
    const said = answer(chat)
    const delta =
      typeof said === 'string'
        ? { content: said }
        : {
            tool_calls: [
              { index: 0, id: 'call_1', function: { name: said.tool, arguments: JSON.stringify(said.input) } },
            ],
          }
    const finish_reason = typeof said === 'string' ? 'stop' : 'tool_calls'
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.end(`data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}\n\ndata: [DONE]\n\n`)
  })
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return { asked, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1` }
}
