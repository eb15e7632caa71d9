// A session that watches a conversation on the computer that has it. It brings no folder, mode, model or tool.
import type {
  AgentClient,
  ApprovalRecovery,
  DeviceStatus,
  PermissionCallback,
  Session,
  SocketClass,
  StreamMessage,
} from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { closeClient } from '../computers/registry.ts'
import type { MoveRecord } from '../moves/move-records.ts'
import { observerOnlySocket } from './observer-socket.ts'

/** A conversation at a place. */
export type Target = Pick<
  MoveRecord,
  'conversationId' | 'agentId' | 'scopedConversationId' | 'targetConnectionId' | 'placeName'
>

/** Hears nothing once the attachment is closed. */
interface DestinationSink {
  onMessage(message: StreamMessage): void
  onDeviceStatus(status: DeviceStatus): void
  /** Told once, when the destination is heard no more. */
  onEnded(reason?: string): void
}

/** Owns its client from the moment it is made. */
export class DestinationAttachment {
  readonly #client: AgentClient
  readonly #session: Session
  #fault: string | undefined
  #isClosed = false

  constructor(client: AgentClient, socket: SocketClass, target: Target, onApproval: PermissionCallback) {
    const { agentId, scopedConversationId: id, targetConnectionId: connectionId } = target
    this.#client = client
    this.#session = client.resumeSession(id === 'default' ? agentId : id, {
      computer: { connectionId },
      canUseTool: onApproval,
      WebSocket: observerOnlySocket(socket, reason => {
        this.#fault ??= reason
      }),
    })
  }

  /** Completes when the destination has answered on a line that is still open. */
  async ready(): Promise<void> {
    await this.#session.ready().catch(failure => {
      if (!this.#fault) throw failure
    })
    if (this.#fault) throw new Error(this.#fault)
  }

  /** Passes on what has come so far, and whatever follows. */
  async forward(sink: DestinationSink): Promise<void> {
    let failure: string | undefined
    try {
      this.#session.onDeviceStatus(status => this.#isClosed || sink.onDeviceStatus(status))
      for await (const message of this.#session.stream()) {
        if (this.#isClosed) return
        sink.onMessage(message)
      }
    } catch (error) {
      failure = describeError(error)
    }
    if (!this.#isClosed) sink.onEnded(this.#fault ?? failure)
  }

  requestStop(): void {
    // Whether it stopped is told by the stream.
    this.#session.abort().catch(() => {})
  }

  recoverApprovals(): Promise<ApprovalRecovery> {
    return this.#session
      .recoverPendingApprovals()
      .catch(error => ({ recovered: false, unsupported: false, detail: describeError(error) }))
  }

  close(): void {
    this.#isClosed = true
    closeClient(this.#session)
    closeClient(this.#client)
  }
}
