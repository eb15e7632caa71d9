// The bots' own messages that may repeat strangers' words: whoever answers one brings these words along.
import { join } from 'node:path'
import { KeptList } from './kept-file.ts'

const MOST = 1_000

interface SentMessage {
  accountId: string
  chatId: string
  id: string
}

export class Retold {
  readonly #messages: KeptList<SentMessage & { askedBy?: string | undefined }>

  constructor(folder: string) {
    this.#messages = new KeptList(join(folder, 'retold.json'), 'messages')
  }

  add(message: SentMessage, askedBy: string | undefined): void {
    this.#messages.write([...this.#messages.read(), { ...message, askedBy }].slice(-MOST))
  }

  /** Not for whoever had asked: what they write next counts as theirs, also when it is written as a reply. */
  has({ accountId, chatId, id }: SentMessage, senderId: string): boolean {
    const isMeant = (message: SentMessage) =>
      message.id === id && message.chatId === chatId && message.accountId === accountId
    const found = this.#messages.read().find(isMeant)
    return found !== undefined && found.askedBy !== senderId
  }

  forgetBot(accountId: string): void {
    const messages = this.#messages.read()
    const others = messages.filter(message => message.accountId !== accountId)
    if (others.length < messages.length) this.#messages.write(others)
  }
}
