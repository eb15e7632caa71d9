// The messages whose senders wait for an answer. When none will come they are told so, also after a restart.
import { join } from 'node:path'
import type { Origin } from '../platforms/platform.ts'
import { KeptList } from './kept-file.ts'

interface Question {
  origin: Origin
  /** When it was passed on. */
  at?: number
  /** Its sender knows that the answer takes time. */
  isPutOff?: boolean
  /** Its sender has had a first word, and waits for the rest. */
  isBegun?: boolean
  /** They know that no answer comes, or no more of it. */
  isTold?: boolean
  /** Nothing is to be told any more. It is remembered, since a gateway that died passes on its last messages again. */
  isSettled?: boolean
}

const REMEMBERED = 100

const isSame = (one: Origin, other: Origin) =>
  one.accountId === other.accountId && one.chatId === other.chatId && one.messageId === other.messageId

export class Asked {
  readonly #file: KeptList<Question>
  #all: Question[]

  constructor(folder: string) {
    this.#file = new KeptList(join(folder, 'asked.json'), 'questions')
    this.#all = this.#file.read()
  }

  get all(): readonly Question[] {
    return this.#all
  }

  add(origin: Origin): void {
    if (!this.find(origin)) this.#keep([...this.#all, { origin, at: Date.now() }])
  }

  find = (origin: Origin): Readonly<Question> | undefined => this.#all.find(known => isSame(known.origin, origin))

  /** Gives whether its sender still waited. */
  settle(origin: Origin, more: Pick<Question, 'isTold'> = {}): boolean {
    const question = this.find(origin)
    if (!question || question.isSettled) return false
    const settled = this.#all.filter(({ isSettled }) => isSettled)
    const gone = settled.slice(0, Math.max(settled.length + 1 - REMEMBERED, 0))
    const rest = this.#all.filter(known => known !== question && !gone.includes(known))
    this.#keep([...rest, { ...question, ...more, isSettled: true }])
    return true
  }

  /** The runtime hasn't taken it. */
  withdraw(origin: Origin): void {
    this.#keep(this.#all.filter(known => known.isSettled || !isSame(known.origin, origin)))
  }

  reopen(origin: Origin, more: Pick<Question, 'isBegun'> = {}): void {
    const question = this.find(origin)
    if (!question?.isSettled || question.isTold) return
    this.#keep(this.#all.map(known => (isSame(known.origin, origin) ? { ...known, ...more, isSettled: false } : known)))
  }

  /** Gives whether the chat still has to be told: once, until its questions are settled. */
  putOff(origin: Origin): boolean {
    const ofChat = this.#all.filter(
      ({ isSettled, origin: { accountId, chatId, threadId } }) =>
        !isSettled && accountId === origin.accountId && chatId === origin.chatId && threadId === origin.threadId,
    )
    const isNews = ofChat.some(known => isSame(known.origin, origin)) && !ofChat.some(({ isPutOff }) => isPutOff)
    if (isNews)
      this.#keep(this.#all.map(known => (isSame(known.origin, origin) ? { ...known, isPutOff: true } : known)))
    return isNews
  }

  forgetBot(accountId: string): void {
    const others = this.#all.filter(({ origin }) => origin.accountId !== accountId)
    if (others.length < this.#all.length) this.#keep(others)
  }

  /** A disk without room costs at most a word. */
  #keep(questions: Question[]): void {
    this.#all = questions
    try {
      this.#file.write(questions)
    } catch {}
  }
}
