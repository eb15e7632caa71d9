import { setTimeout as delay } from 'node:timers/promises'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { type AccountAccess, callService, ServiceError } from './account-service.ts'
import type { Chat } from './store.ts'

export interface Activity {
  /** A loop status: "WAITING_ON_INPUT" when the chat is idle. */
  status: string
  active_run_ids: readonly string[]
}

/** The service forgets who runs a chat when it hears nothing for 20 s. */
const REPEAT_MS = 5_000
const CONFLICT = 409
const LOOK_MS = 1_000
/**
 * A laptop that slept while it answered may find the chat at work on another computer. Its own words wait ten minutes in
 * which it is awake: what it knows of the other is old when it wakes again.
 */
const MOST_LOOKS = 600

interface Report {
  activity: Activity
  sending: OneAtATime
  /** Whether the service has taken this runtime for the one that runs the chat, since it was last idle here. */
  hasBegun: boolean
  /** Why the chat isn't this runtime's: somebody else runs it. */
  refusal: ServiceError | null
}

/** Tells the account's service which chats this runtime works on, in order and again and again while it does. */
export class RunReports {
  readonly #access: AccountAccess
  readonly #connection: { id: string; deviceId: string; name: string }
  readonly #reports = new Map<string, Report & { chat: Required<Chat> }>()
  readonly #repeat: NodeJS.Timeout

  constructor(access: AccountAccess, connection: { id: string; deviceId: string; name: string }) {
    this.#access = access
    this.#connection = connection
    this.#repeat = setInterval(() => {
      for (const { chat, activity } of this.#reports.values()) void this.report(chat, activity)
    }, REPEAT_MS).unref()
  }

  /** Completes when the service knows. Never fails: a chat that is somebody else's refuses its next message. */
  async report(chat: Required<Chat>, activity: Activity): Promise<void> {
    const key = chatKey(chat)
    const report = this.#reports.get(key) ?? {
      chat,
      activity,
      sending: new OneAtATime(),
      hasBegun: false,
      refusal: null,
    }
    this.#reports.set(key, report)
    report.activity = activity
    await report.sending.run(async () => {
      try {
        await this.#send(chat, activity)
        report.refusal = null
        report.hasBegun = true
      } catch (error) {
        if (error instanceof ServiceError && error.status === CONFLICT) report.refusal = error
      }
      if (report.activity === activity && isIdle(activity)) this.#reports.delete(key)
    })
  }

  /** Waits for the reports on their way, and then for the chat, if it was this runtime's; fails when somebody else runs it. */
  async settled(chat: Chat): Promise<void> {
    const report = this.#reports.get(chatKey(chat))
    if (!report) return
    for (let looks = 0; ; looks++) {
      await report.sending.idle()
      if (!report.refusal) return
      if (!report.hasBegun || looks === MOST_LOOKS) throw report.refusal
      await delay(LOOK_MS)
    }
  }

  async close(): Promise<void> {
    clearInterval(this.#repeat)
    const idle = { status: 'WAITING_ON_INPUT', active_run_ids: [] }
    await Promise.all([...this.#reports.values()].map(({ chat }) => this.report(chat, idle)))
  }

  async #send({ agent_id, conversation_id }: Required<Chat>, { status, active_run_ids }: Activity): Promise<void> {
    const { id, deviceId, name } = this.#connection
    const state = status === 'WAITING_ON_INPUT' ? 'IDLE' : status === 'WAITING_ON_APPROVAL' ? 'WAITING' : 'RUNNING'
    const path = [agent_id, 'runtime-status', conversation_id].map(part => encodeURIComponent(part ?? '')).join('/')
    const activity = { state, active_run_ids, loop_state: state === 'IDLE' ? null : { status } }
    const body = { connection_id: id, device_id: deviceId, connection_name: name, activity }
    await callService(this.#access, `PUT /v1/agents/${path}`, { body })
  }
}

const isIdle = ({ status }: Activity) => status === 'WAITING_ON_INPUT'

const chatKey = ({ agent_id, conversation_id }: Chat) =>
  conversation_id === 'default' ? `default ${agent_id}` : conversation_id
