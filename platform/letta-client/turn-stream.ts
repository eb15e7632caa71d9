import type { StreamMessage } from './contract.ts'

type Result = Extract<StreamMessage, { type: 'result' }>
type Reading = IteratorResult<StreamMessage, undefined>

const END = { value: undefined, done: true } as const

/**
 * What a session streams, kept until it is read. It ends with the result of the session's own message: the end of an
 * earlier reply, which an approval had held up, may come before. A session that sends nothing hears every result.
 */
export class TurnStream implements AsyncIterableIterator<StreamMessage> {
  #unread: Reading[] = []
  #nextUnread = 0
  #reader: ((reading: Reading) => void) | undefined
  #open = true
  /** Nobody wants what comes between the end of a turn and the next message. */
  #wanted = true
  #ownMessage: string | undefined
  /** The replies before the session's own message, until that begins. They don't come again after a retry. */
  #earlier: StreamMessage[] = []
  #isEarlier = false

  get waitsForEarlierReply(): boolean {
    return this.#isEarlier
  }

  /** The session's message is about to leave. What was told about the chat's state so far is out of date. */
  begin(otid: string): void {
    this.#unread = this.#unread.slice(this.#nextUnread).filter(({ value }) => value && !isState(value))
    this.#nextUnread = 0
    this.#ownMessage = otid
    this.#earlier = []
    this.#isEarlier = true
    this.#wanted = true
  }

  push(message: StreamMessage): void {
    const { type } = message
    if (this.#isEarlier && type === 'stream_event' && message.event.otid === this.#ownMessage) this.#isEarlier = false
    this.#add({ value: message, done: false })
    if (this.#isEarlier) {
      // A retry brings everything of the running reply again.
      if (type === 'retry') this.#earlier = []
      else if (!isState(message)) this.#earlier.push(message)
    } else if (type === 'retry') {
      for (const earlier of this.#earlier) this.#add({ value: earlier, done: false })
    }
  }

  /** A reply ended; `otids` names the messages that it answered. */
  finish(result: Result, otids: string[]): void {
    const own = this.#ownMessage
    if (own !== undefined && !otids.includes(own)) return
    this.#add({ value: result, done: false })
    if (own === undefined) return
    this.#add(END)
    this.#ownMessage = undefined
    this.#earlier = []
    this.#isEarlier = false
    this.#wanted = false
  }

  /** The connection is gone. What came before is still read. */
  end(): void {
    this.#open = false
    this.#reader?.(END)
    this.#reader = undefined
  }

  next(): Promise<Reading> {
    if (this.#nextUnread < this.#unread.length) {
      const reading = this.#unread[this.#nextUnread++]!
      if (this.#nextUnread === this.#unread.length) this.#forgetUnread()
      return Promise.resolve(reading)
    }
    if (!this.#open || !this.#wanted) return Promise.resolve(END)
    return new Promise(resolve => {
      this.#reader = resolve
    })
  }

  /** The reader wants no more of this turn. */
  return(): Promise<Reading> {
    this.#wanted = false
    this.#forgetUnread()
    return Promise.resolve(END)
  }

  /** Nothing more is read, not even what came before. */
  close(): void {
    this.end()
    this.#forgetUnread()
  }

  [Symbol.asyncIterator](): this {
    return this
  }

  #forgetUnread(): void {
    this.#unread = []
    this.#nextUnread = 0
  }

  #add(reading: Reading): void {
    if (!this.#wanted || !this.#open) return
    if (!this.#reader) {
      this.#unread.push(reading)
      return
    }
    const read = this.#reader
    this.#reader = undefined
    read(reading)
  }
}

/** True of the moment only, unlike what the transcript keeps. */
function isState({ type }: StreamMessage): boolean {
  return type === 'loop_status' || type === 'result' || type === 'error'
}
