// Which chat of which bot leads to which conversation.
import { join } from 'node:path'
import { KeptList } from './kept-file.ts'

export interface Route {
  accountId: string
  chatId: string
  /** Before Telegram gave the group another. What was on its way then still bears it. */
  earlierChatId?: string
  /** What the platform calls it: the person of a direct chat, else the group or channel. */
  name?: string | undefined
  /** A Telegram topic; a Discord thread is a chat of its own, and has its id here too. */
  threadId: string | null
  /** Absent when it was made before any message came. */
  chatType?: 'direct' | 'group' | 'channel'
  /** Whose direct chat it is. */
  senderId?: string
  /** Their "@name". */
  handle?: string | undefined
  /** Of a Discord channel. */
  serverId?: string | undefined
  /** On whose word the others in its group or server are answered. */
  openedBy?: string | undefined
  agentId: string
  conversationId: string
}

export class Routes {
  readonly #file: KeptList<Route>
  #all: Route[]

  constructor(folder: string) {
    this.#file = new KeptList(join(folder, 'routes.json'), 'routes')
    this.#all = this.#file.read()
  }

  get all(): readonly Route[] {
    return this.#all
  }

  /** One, or one for each topic of a group. */
  ofChat = (accountId: string, chatId: string) =>
    this.#all.filter(route => route.accountId === accountId && [route.chatId, route.earlierChatId].includes(chatId))

  /** The id that the chat has by now. */
  idNow = (accountId: string, chatId: string) => this.ofChat(accountId, chatId)[0]?.chatId ?? chatId

  find = (accountId: string, chatId: string, threadId: string | null) =>
    this.ofChat(accountId, chatId).find(route => route.threadId === threadId || threadId === chatId)

  /** Takes the place of the route of the same chat and topic, else comes last. */
  put(route: Route): Route {
    const old = this.find(route.accountId, route.chatId, route.threadId)
    this.#all = this.#file.write(old ? this.#all.with(this.#all.indexOf(old), route) : [...this.#all, route])
    return route
  }

  /** All that is known of the chat goes along; a route that was made under the new id meanwhile gives way. */
  move(accountId: string, from: string, to: string): void {
    const isOf = (route: Route, chatId: string) => route.accountId === accountId && route.chatId === chatId
    if (!this.#all.some(route => isOf(route, from))) return
    this.#all = this.#file.write(
      this.#all
        .filter(route => !isOf(route, to))
        .map(route => (isOf(route, from) ? { ...route, chatId: to, earlierChatId: from } : route)),
    )
  }

  remove(goes: (route: Route) => boolean): void {
    if (this.#all.some(goes)) this.#all = this.#file.write(this.#all.filter(route => !goes(route)))
  }
}
