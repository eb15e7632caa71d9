// Messages that the service hands to whoever runs their conversation, and what became of them.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { readFrame } from '../../letta-runtime/system/read-frame.ts'
import type { Agents } from '../chats/agents.ts'
import { messageRecords } from '../chats/messages.ts'
import { readJson, writeJson } from '../files.ts'
import { HttpError } from '../http/router.ts'
import type { Runners } from './runners.ts'

/**
 * The first two are open states; the other three are final and come with an end time.
 */
type RunStatus = 'created' | 'running' | 'completed' | 'failed' | 'cancelled'

type Delivery = {
  agent_id: string
  conversation_id: string
  client_message_id: string
  workflow_id: string
  super_run_id: string
  run_id: string
  status: RunStatus
  /** An approval is open: the person has to answer before it goes on. */
  waits: boolean
  /**
   * Null while the run is open; #change sets it once.
   */
  ended_at: string | null
}

export type Delivered = Pick<Delivery, 'agent_id' | 'conversation_id' | 'client_message_id'> & { content: unknown[] }

/**
 * From the stop reason of a finished turn to the status of the run. A reason that isn't listed
 * counts as failed.
 */
const ENDS = { end_turn: 'completed', cancelled: 'cancelled', error: 'failed' } as const

export class Deliveries {
  #path: string
  #agents: Agents
  #runners: Runners
  #now: () => number
  #deliveries: Delivery[]

  constructor(folder: string, agents: Agents, runners: Runners, now: () => number) {
    this.#path = join(folder, 'deliveries.json')
    this.#agents = agents
    this.#runners = runners
    this.#now = now
    this.#deliveries = readJson(this.#path, [])
    // Nobody watched what was under way when the service ended.
    for (const delivery of this.#deliveries) if (!delivery.ended_at) this.#change(delivery, { status: 'failed' })
  }

  /** Takes a message; one with a known client message id is the same message again. */
  enqueue(message: Delivered): Pick<Delivery, 'client_message_id' | 'workflow_id' | 'super_run_id'> {
    const { content, ...identity } = message
    // A repeat gets the ids of the first delivery and isn't sent again, whatever became of that
    // one.
    let delivery = this.#deliveries.find(
      known => known.client_message_id === message.client_message_id && known.agent_id === message.agent_id,
    )
    if (!delivery) {
      delivery = {
        ...identity,
        workflow_id: `workflow-${randomUUID()}`,
        super_run_id: `super-run-${randomUUID()}`,
        run_id: `run-${randomUUID()}`,
        status: 'created',
        waits: false,
        ended_at: null,
      }
      this.#deliveries.push(delivery)
      // Written before the delivery starts, so that the ids in the answer are still known after a
      // restart. The content isn't kept.
      this.#save()
      const taken = delivery
      // Not awaited: the caller gets its ids at once, while a sandbox may still be starting. If no
      // runner comes, the run ends as failed.
      this.#deliver(taken, content).catch(error => {
        console.error('[cloud] A message could not be delivered:', error.message)
        this.#change(taken, { status: 'failed' })
      })
    }
    const { client_message_id, workflow_id, super_run_id } = delivery
    return { client_message_id, workflow_id, super_run_id }
  }

  superRun(agentId: string, id: string) {
    const delivery = this.#deliveries.find(known => known.super_run_id === id && known.agent_id === agentId)
    if (!delivery) throw new HttpError(404, `Super-run ${id} not found.`)
    const { agent_id, conversation_id, client_message_id, run_id, status, ended_at } = delivery
    // Puts the end time in the one field that fits: a run cancelled at T has `cancelled_at` T and
    // null in the other two. While it is open all three are null.
    const at = (wanted: RunStatus) => (status === wanted ? ended_at : null)
    return {
      id,
      agent_id,
      conversation_id,
      client_message_id,
      status: status === 'completed' ? 'COM' : status === 'cancelled' ? 'CAN' : status === 'failed' ? 'ERR' : 'RUN',
      completed_at: at('completed'),
      cancelled_at: at('cancelled'),
      errored_at: at('failed'),
      run_ids: [run_id],
      client_message_ids_by_run_id: { [run_id]: [client_message_id] },
    }
  }

  run(id: string) {
    const { agent_id, conversation_id, status, waits } = this.#byRun(id)
    // An open approval shows only in the stop reason; the status stays "running" meanwhile.
    return { id, agent_id, conversation_id, status, stop_reason: waits ? 'requires_approval' : null }
  }

  /** The message's answer: what follows it in the chat until somebody speaks again. */
  runMessages(id: string, limit: number) {
    const { agent_id, conversation_id, client_message_id } = this.#byRun(id)
    const { messages } = this.#agents.chat(conversation_id, agent_id).log
    // The 1 added turns "not found" (-1) into 0, and otherwise points just behind the person's
    // message.
    const from = messages.findIndex(message => message.role === 'user' && message.otid === client_message_id) + 1
    if (from === 0) return []
    const next = messages.findIndex((message, index) => index >= from && message.role === 'user')
    // With user messages at 4 and 8, `from` is 5 and `next` is 8, so messages 5 to 7 are the
    // answer. Without a later one it reaches to the end of the log.
    const records = messages.slice(from, next < 0 ? undefined : next).flatMap(messageRecords)
    // The limit counts records, of which a message may give several; numbering starts at 1.
    return records.slice(0, limit).map((record, index) => ({ ...record, run_id: id, seq_id: index + 1 }))
  }

  #byRun(id: string): Delivery {
    const delivery = this.#deliveries.find(known => known.run_id === id)
    if (!delivery) throw new HttpError(404, `Run ${id} not found.`)
    return delivery
  }

  async #deliver(delivery: Delivery, content: unknown[]): Promise<void> {
    const { agent_id, conversation_id, client_message_id: otid } = delivery
    const { link } = await this.#runners.for(agent_id, conversation_id)
    const runtime = { agent_id, conversation_id }
    // The callbacks use `session` and `end`, which are defined only below. That works because
    // `open` calls neither of them itself; frames come in later events.
    const session = link.open({
      frame: text => {
        const frame = readFrame(text)
        if (frame?.type === 'control_request') this.#change(delivery, { waits: true })
        if (frame?.type === 'control_cancel') this.#change(delivery, { waits: false })
        if (frame?.type === 'input_response' && frame.success !== true) end('failed')
        // Turns that other messages started are passed over; only one that lists this message's id
        // ends the run.
        if (frame?.type === 'turn_finished' && (frame.otids as string[] | undefined)?.includes(otid))
          end(ENDS[frame.stop_reason as keyof typeof ENDS] ?? 'failed')
      },
      closed: () => end('failed'),
    })
    const end = (status: RunStatus) => {
      // The first end counts. A connection that closes after the turn finished can't make a
      // completed run a failed one.
      if (!delivery.ended_at) this.#change(delivery, { status, waits: false })
      session.close()
    }
    const send = (frame: object) => session.send(JSON.stringify({ request_id: randomUUID(), ...frame }))
    send({ type: 'runtime_start', ...runtime, recover_approvals: false, preserve_skill_sources: true })
    send({ type: 'input', runtime, payload: { kind: 'message', content, otid } })
    // No await stands between `open` and here, so no frame can have ended the run yet; otherwise
    // this would overwrite its final status.
    this.#change(delivery, { status: 'running' })
  }

  /**
   * Alters the record in place, which is also the one in the list, and saves the whole list. Once
   * a final status is set, the end time stays at its first value.
   */
  #change(delivery: Delivery, changes: Partial<Delivery>): void {
    Object.assign(delivery, changes)
    if (delivery.status !== 'created' && delivery.status !== 'running')
      delivery.ended_at ??= new Date(this.#now()).toISOString()
    this.#save()
  }

  #save(): void {
    writeJson(this.#path, this.#deliveries)
  }
}
