// One chat's messages and which of them are its active context: a file that only grows, read when it is first needed.
import {
  appendFileSync,
  closeSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  truncateSync,
} from 'node:fs'
import { dirname } from 'node:path'
import type { Message } from './messages.ts'

type Entry = { message: Message } | { context: string[] }

export class ChatLog {
  #path: string
  #messages: Message[] = []
  #index = new Map<string, number>()
  #context: string[] = []
  #loaded = false

  constructor(path: string) {
    this.#path = path
  }

  get messages(): readonly Message[] {
    this.#load()
    return this.#messages
  }

  /** The ids of the active messages, in order. */
  get context(): readonly string[] {
    this.#load()
    return this.#context
  }

  /** Where the message stands, or -1. */
  indexOf(id: string): number {
    this.#load()
    return this.#index.get(id) ?? -1
  }

  /** A message whose id is known already replaces the earlier one, so that an append may be repeated. */
  append(messages: Message[]): void {
    this.#write(messages.map(message => ({ message })))
  }

  setContext(context: string[]): void {
    this.#write([{ context }])
  }

  #write(entries: Entry[]): void {
    this.#load()
    if (entries.length === 0) return
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 })
    const file = openSync(this.#path, 'a', 0o600)
    const { size } = fstatSync(file)
    try {
      appendFileSync(file, entries.map(entry => `${JSON.stringify(entry)}\n`).join(''))
      fsyncSync(file)
    } catch (error) {
      // Half a line would spoil the next one.
      ftruncateSync(file, size)
      throw error
    } finally {
      closeSync(file)
    }
    for (const entry of entries) this.#apply(entry)
  }

  #apply(entry: Entry): void {
    if ('context' in entry) {
      this.#context = entry.context
      return
    }
    const { message } = entry
    const known = this.#index.get(message.id)
    if (known !== undefined) {
      this.#messages[known] = message
    } else if (message.role === 'system' && this.#messages.length > 0) {
      // The compiled prompt stands before everything, whenever it was written.
      this.#messages.unshift(message)
      this.#context.unshift(message.id)
      this.#index = new Map(this.#messages.map(({ id }, index) => [id, index]))
    } else {
      this.#index.set(message.id, this.#messages.length)
      this.#messages.push(message)
      this.#context.push(message.id)
    }
  }

  #load(): void {
    if (this.#loaded) return
    this.#loaded = true
    let text = ''
    try {
      text = readFileSync(this.#path, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
    const end = text.lastIndexOf('\n') + 1
    // What follows the last line break was being written when the service died, and nobody was told that it is stored.
    if (end < text.length) truncateSync(this.#path, Buffer.byteLength(text.slice(0, end)))
    for (const line of text.slice(0, end).split('\n')) if (line) this.#apply(JSON.parse(line) as Entry)
  }
}
