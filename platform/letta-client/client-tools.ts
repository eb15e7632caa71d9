import { messageOf } from '../../ground/message-of.ts'
import { UNANSWERED } from '../letta-runtime/protocol/frames.ts'
import type { ExternalToolCallFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { ClientTool, ClientToolResult, Frame } from './contract.ts'
import { failure, resultFrame } from './tool-result.ts'

/** Where results go. */
export interface WayBack {
  /** Also after a while without a line: what a tool has done can't be undone, and would be done again. */
  report(frame: Frame): void
  tell(frame: Frame): void
}

interface Call {
  tool: ClientTool
  frame: ExternalToolCallFrame
  cancel: AbortController
}

/** The tools that a session lends to the runtime. They run here, several at once, also after the turn. */
export class ClientTools {
  readonly #tools: ClientTool[]
  readonly #line: WayBack
  readonly #running = new Map<string, Call>()

  constructor(tools: ClientTool[], line: WayBack) {
    this.#tools = tools
    this.#line = line
  }

  get descriptions() {
    return this.#tools.map(({ execute, ...description }) => description)
  }

  /** Gives whether the tool is one of these. */
  call(frame: ExternalToolCallFrame): boolean {
    const tool = this.#tools.find(({ name }) => name === frame.tool_name)
    if (!tool) return false
    void this.run(tool, frame)
    return true
  }

  cancel(requestId: string): boolean {
    const call = this.#running.get(requestId)
    call?.cancel.abort()
    return call !== undefined
  }

  /** The runtime waits for calls that it didn't cancel itself, so it is told that they are given up. */
  close(): void {
    for (const { tool, frame, cancel } of this.#running.values()) {
      const isQuestion = tool.leaves === 'question'
      const why = isQuestion ? UNANSWERED : 'The session was closed before this tool had finished.'
      if (!cancel.signal.aborted) this.#line.tell(resultFrame(frame, failure(why)))
      cancel.abort()
    }
    this.#running.clear()
  }

  async run(tool: ClientTool, frame: ExternalToolCallFrame): Promise<void> {
    const id = frame.request_id
    if (this.#running.has(id)) return
    const cancel = new AbortController()
    this.#running.set(id, { tool, frame, cancel })
    const result = await resultOf(() => tool.execute(frame.tool_call_id, frame.input, cancel.signal, frame.known_calls))
    if (!this.#running.delete(id)) return
    // Told of a call that failed because it was cancelled, the companion would take up again what was stopped.
    if (cancel.signal.aborted && result.isError) return
    this.#line.report(resultFrame(frame, result))
  }
}

async function resultOf(execute: () => Promise<ClientToolResult>): Promise<ClientToolResult> {
  try {
    return await execute()
  } catch (error) {
    return failure(messageOf(error))
  }
}
