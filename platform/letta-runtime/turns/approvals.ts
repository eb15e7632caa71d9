// The tool calls of a chat that wait for a permission. They wait for hours if need be, whatever becomes of the socket
// and the session that saw them first.
import { randomUUID } from 'node:crypto'
import type { Audience, Connection } from '../audience.ts'
import type { Scope } from '../protocol/frames.ts'
import type { ControlRequestFrame } from '../protocol/pushed-frames.ts'
import type { ApprovalDecision } from '../protocol/requests.ts'

interface Pending {
  frame: ControlRequestFrame
  /** Who alone may answer: what is to run on somebody's computer, nobody else allows. */
  only: string | undefined
  /** Whether the call would run unasked by now. */
  isAllowed(): Promise<boolean>
  settle(decision: ApprovalDecision): void
}

const ALLOWED: ApprovalDecision = { behavior: 'allow', updated_input: null, selected_permission_suggestion_ids: [] }

export class Approvals {
  private readonly pending = new Map<string, Pending>()
  private readonly scope: Scope
  private readonly audience: Audience
  private readonly changed: () => void

  constructor(scope: Scope, audience: Audience, changed: () => void) {
    this.scope = scope
    this.audience = audience
    this.changed = changed
  }

  get size(): number {
    return this.pending.size
  }

  /** Waits for the answer; fails when the turn is stopped before. */
  async ask(
    request: Omit<ControlRequestFrame['request'], 'subtype'>,
    asked: Connection | null,
    signal: AbortSignal,
    isAllowed: Pending['isAllowed'],
    only?: string,
  ): Promise<ApprovalDecision> {
    signal.throwIfAborted()
    const id = `approval-${randomUUID()}`
    const frame: ControlRequestFrame = {
      type: 'control_request',
      request_id: id,
      runtime: this.scope,
      request: { subtype: 'can_use_tool', ...request },
    }
    const { promise, resolve, reject } = Promise.withResolvers<ApprovalDecision>()
    const stopped = () => reject(signal.reason)
    signal.addEventListener('abort', stopped)
    this.pending.set(id, { frame, only, isAllowed, settle: resolve })
    this.changed()
    this.audience.ask(frame, asked, only)
    try {
      return await promise
    } finally {
      signal.removeEventListener('abort', stopped)
      this.pending.delete(id)
      this.audience.publish({ type: 'control_cancel', request_id: id, runtime: this.scope })
      this.changed()
    }
  }

  answer(id: string, decision: ApprovalDecision, client: string): void {
    const pending = this.pending.get(id)
    if (!pending) throw new Error('That approval is no longer open.')
    if (pending.only !== undefined && pending.only !== client) throw new Error('That approval is somebody else’s.')
    this.#settle(id, pending, decision)
  }

  #settle(id: string, { settle }: Pending, decision: ApprovalDecision): void {
    this.pending.delete(id)
    settle(decision)
  }

  /** Settles what the person has allowed meanwhile: by another mode, or for good where something else asked for it. */
  async review(): Promise<void> {
    const look = async ([id, pending]: [string, Pending]) => {
      const isSettled = await pending.isAllowed().catch(() => false)
      // They may have answered by now.
      if (isSettled && this.pending.has(id)) this.#settle(id, pending, ALLOWED)
    }
    await Promise.all([...this.pending].map(look))
  }

  /** The same requests again, under their old ids; gives how many. */
  repeat(connection: Connection): number {
    const theirs = [...this.pending.values()].filter(({ only = connection.client }) => only === connection.client)
    for (const { frame } of theirs) connection.send(frame)
    return theirs.length
  }
}
