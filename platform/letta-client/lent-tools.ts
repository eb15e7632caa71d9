import type { ExternalToolCallFrame, ToolsWantedFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { ToolsLent } from '../letta-runtime/protocol/requests.ts'
import { ClientTools, type WayBack } from './client-tools.ts'
import type { Connection } from './connection.ts'
import type { ClientTool, RuntimeScope, ToolsFor } from './contract.ts'
import { failure, resultFrame } from './tool-result.ts'

/** Lends tools to what runs without a session of this client, also to helpers that have outlived theirs. */
export class LentTools {
  readonly #toolsFor: ToolsFor | undefined
  readonly #calls: ClientTools
  /** Calls whose tools are still being gathered. */
  readonly #awaited = new Set<string>()

  constructor(toolsFor: ToolsFor | undefined, line: WayBack) {
    this.#toolsFor = toolsFor
    this.#calls = new ClientTools([], line)
  }

  get lends(): boolean {
    return this.#toolsFor !== undefined
  }

  async give({ request_id, runtime, scheduled }: ToolsWantedFrame, connection: Connection): Promise<void> {
    const tools = (await this.#gather(runtime, scheduled === true)).map(({ execute, ...description }) => description)
    if (connection.isOpen) connection.send({ type: 'tools_lent', request_id, tools } satisfies ToolsLent)
  }

  async call(frame: ExternalToolCallFrame, connection: Connection): Promise<void> {
    const { request_id, runtime, tool_name } = frame
    this.#awaited.add(request_id)
    const find = async (isUnattended: boolean) =>
      (await this.#gather(runtime, isUnattended)).find(({ name }) => name === tool_name)
    // Its connector may have to be started again; for those of other tools no call waits long.
    const tool = (await find(false)) ?? (await find(true))
    if (!this.#awaited.delete(request_id)) return
    if (tool) return this.#calls.run(tool, frame)
    // The runtime would wait for a tool that is gone.
    const gone = failure(`The tool ${tool_name} isn't available now. Nothing was done.`)
    if (connection.isOpen) connection.send(resultFrame(frame, gone))
  }

  cancel(requestId: string): void {
    if (!this.#awaited.delete(requestId)) this.#calls.cancel(requestId)
  }

  close(): void {
    this.#calls.close()
  }

  #gather = async ({ agent_id, conversation_id }: RuntimeScope, isUnattended: boolean): Promise<ClientTool[]> =>
    (await this.#toolsFor?.(agent_id, conversation_id, isUnattended).catch(() => [])) ?? []
}
