// Who asked to talk to a bot, and who was approved. The application takes approvals out of their file while the gateway
// runs, so that file is read at every use.
import { randomInt } from 'node:crypto'
import { join } from 'node:path'
import { KeptList } from './kept-file.ts'

/** Whoever is to approve it may be out for the day. */
const VALID_MS = 24 * 60 * 60 * 1000
/** So long a declined sender gets no new code; it may have been a slip. */
const DECLINED_MS = 60 * 60 * 1000
/** For each bot; whoever comes after them gets no code, so that a flood can't push out a real request. */
const MOST_WAITING = 50
/** Without those that look alike. Ten of them are never drawn twice. */
const CODE_LETTERS = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789'
const CODE_LENGTH = 10
const LEGACY_ACCOUNT_ID = '__legacy_migrated__'

interface Approval {
  senderId: string
  accountId?: string
  approvedAt?: string
}

export interface PairingRequest {
  accountId: string
  code: string
  senderId: string
  senderName: string
  chatId: string
  expiresAt: string
  isDeclined?: boolean
}

const botOf = (approval: Approval) => approval.accountId || LEGACY_ACCOUNT_ID

export class Pairings {
  readonly approvals: KeptList<Approval>
  readonly #requests: KeptList<PairingRequest>

  constructor(folder: string) {
    this.approvals = new KeptList(join(folder, 'pairing.yaml'), 'approved')
    this.#requests = new KeptList(join(folder, 'requests.json'), 'pending')
  }

  /** In the order in which they were approved. */
  approvedOn = (accountId: string) =>
    this.approvals.read().flatMap(approval => (botOf(approval) === accountId ? [approval.senderId] : []))

  approve(accountId: string, senderId: string): void {
    if (this.approvedOn(accountId).includes(senderId)) return
    this.approvals.write([...this.approvals.read(), { senderId, accountId, approvedAt: new Date().toISOString() }])
  }

  waiting = () => this.#requests.read().filter(request => Date.parse(request.expiresAt) > Date.now())

  /** The sender's request, or a new one; none when too many wait. */
  request(asking: Omit<PairingRequest, 'code' | 'expiresAt'>): PairingRequest | null {
    const waiting = this.waiting()
    const onBot = waiting.filter(({ accountId }) => accountId === asking.accountId)
    const known = onBot.find(({ senderId }) => senderId === asking.senderId)
    if (known || onBot.filter(({ isDeclined }) => !isDeclined).length >= MOST_WAITING) return known ?? null
    const code = Array.from({ length: CODE_LENGTH }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join('')
    const request = { ...asking, code, expiresAt: new Date(Date.now() + VALID_MS).toISOString() }
    this.#requests.write([...waiting, request])
    return request
  }

  /** It makes room for others. */
  decline(code: string): void {
    const waiting = this.waiting()
    if (!waiting.some(request => request.code === code)) return
    const declined = { isDeclined: true, expiresAt: new Date(Date.now() + DECLINED_MS).toISOString() }
    this.#requests.write(waiting.map(request => (request.code === code ? { ...request, ...declined } : request)))
  }

  close(code: string): void {
    this.#requests.write(this.waiting().filter(request => request.code !== code))
  }

  forgetBot(accountId: string): void {
    this.#requests.write(this.waiting().filter(request => request.accountId !== accountId))
    const approvals = this.approvals.read()
    const others = approvals.filter(approval => botOf(approval) !== accountId)
    if (others.length < approvals.length) this.approvals.write(others)
  }
}
