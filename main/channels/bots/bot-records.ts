// Whose bot is whose. The gateway knows nothing of connections, so the application keeps a record of each bot; its owner
// is the pair of connection and companion.
import type { ChannelId } from '../../../bridge/records/channels.ts'
import { connectionLabel } from '../../settings/connection-settings.ts'
import type { Settings } from '../../settings/settings-store.ts'

/** A move to another companion that has begun. It is written before the steps that it covers. */
export interface BotTransfer {
  fromAgentId: string
  toAgentId: string
  stage: 'bind' | 'routes'
  startedAt: string
}

export interface BotOwnershipRecord {
  channelId?: ChannelId
  /** Null: not placed on any connection. */
  connection: string | null
  owner: 'tallowmere'
  /** It should be running on its connection. */
  wanted: boolean
  /** Absent or empty: unassigned. */
  agentId?: string
  tokenFingerprint?: string
  /** The companions of its account when it was last there: by any of them the account is known again after a new sign-in. */
  neighbours?: string[]
  /** The fingerprint of the API key with which it was last at home: whoever has that key has the same account. */
  key?: string | undefined
  /** Its companion was deleted, so no account waits for it. */
  isLeft?: boolean
  transfer?: BotTransfer | null
}

export const UNFINISHED_MOVE =
  "This bot was being moved to another companion and the move didn't finish, so it's switched off. Finish the move, or undo it, before changing anything else here."

/** A bot's connection names the sign-in too: `cloud:<address>#<sign-in>`. Two accounts are two homes. */
const serviceOf = (connection: string | null) => connection?.split('#')[0]

const MOST_NEIGHBOURS = 20

export const neighboursAmong = (companions: Set<string>) => [...companions].sort().slice(0, MOST_NEIGHBOURS)

export const NO_RECORD: BotOwnershipRecord = { connection: null, owner: 'tallowmere', wanted: false }

export class BotRecords {
  readonly #settings: Settings

  constructor(settings: Settings) {
    this.#settings = settings
  }

  connectionKey = (): string => {
    const { backend, connectionRevision } = this.#settings.getSettings()
    const key = this.#settings.connectionKey()
    return backend === 'cloud' ? `${key}#${connectionRevision}` : key
  }

  get = (accountId: string) => this.#settings.channelBot<BotOwnershipRecord>(accountId)
  all = () => Object.entries(this.#settings.channelBots<BotOwnershipRecord>())

  set(accountId: string, record: BotOwnershipRecord): void {
    const isHere = record.connection === this.connectionKey()
    this.#settings.setChannelBot(accountId, isHere ? { ...record, key: this.accountKey() } : record)
  }

  /** Undefined with a sign-in, which is a new one each time. */
  accountKey(): string | undefined {
    const { backend, lettaSignedIn, apiKey } = this.#settings.getConnectionConfig()
    return backend === 'cloud' && !lettaSignedIn && apiKey ? this.#settings.channelTokenFingerprint(apiKey) : undefined
  }

  /** Lays fields over the record, or over that of a bot that belongs nowhere. */
  change(accountId: string, fields: Partial<BotOwnershipRecord>): void {
    this.set(accountId, { ...NO_RECORD, ...this.get(accountId), ...fields })
  }

  setBotOwner = (accountId: string, agentId: string, extra: Partial<BotOwnershipRecord> = {}): void =>
    this.change(accountId, { connection: this.connectionKey(), isLeft: false, ...extra, agentId })

  /** The record of a bot on another channel than the named one doesn't count. */
  botOwner = (accountId: string, channelId?: ChannelId) => {
    const found = this.get(accountId)
    const record = channelId && found?.channelId && found.channelId !== channelId ? null : found
    return {
      accountId,
      recorded: record !== null,
      agentId: record?.agentId || null,
      connection: record?.connection ?? null,
      here: record?.connection === this.connectionKey(),
      tallowmereOwned: record?.owner === 'tallowmere',
      transfer: record?.transfer ?? null,
    }
  }

  /** Of the same service, and set up by an earlier sign-in, perhaps with another account. */
  isOfOtherSignIn = (connection: string | null): boolean => {
    const current = this.connectionKey()
    return connection !== current && serviceOf(connection) === serviceOf(current)
  }

  /** The words for where a bot belongs. */
  labelOf = (connection: string | null): string =>
    this.isOfOtherSignIn(connection) ? `another account on ${connectionLabel(connection)}` : connectionLabel(connection)

  /** The companion whose bot it is on this connection; none while it is being moved. */
  ownerHere(accountId: string): string | null {
    const { agentId, here, transfer } = this.botOwner(accountId)
    return here && !transfer ? agentId : null
  }

  /** The bots that have the same token and should run here too: of such only one may. */
  wantedTwinsOf(accountId: string): string[] {
    const fingerprint = this.get(accountId)?.tokenFingerprint
    const isTwin = ({ tokenFingerprint, wanted }: BotOwnershipRecord) => tokenFingerprint === fingerprint && wanted
    if (!fingerprint) return []
    return this.all().flatMap(([id, record]) => (id !== accountId && isTwin(record) && this.ownerHere(id) ? [id] : []))
  }

  botsOwnedBy = (agentId: string): string[] =>
    this.all().flatMap(([accountId]) => (this.ownerHere(accountId) === agentId ? [accountId] : []))

  /** On any connection, and on either side of a move. */
  hasBotOnRecord = (agentId: string): boolean =>
    agentId !== '' &&
    this.all().some(([, { agentId: owner, transfer }]) =>
      [owner, transfer?.fromAgentId, transfer?.toAgentId].includes(agentId),
    )

  /** `action` ends the sentence "… so it can't". */
  assertBotOwnedBy(accountId: string, agentId: string, action = 'change'): void {
    if (!agentId) throw new Error('No companion was named for this change.')
    const owner = this.botOwner(accountId)
    if (!owner.agentId) {
      throw new Error("This bot isn't assigned to a companion yet. Claim it first, then you can change it.")
    }
    if (owner.transfer) throw new Error(UNFINISHED_MOVE)
    this.assertNotElsewhere(accountId)
    if (owner.agentId !== agentId) {
      throw new Error(
        `This bot belongs to another companion, so it can't ${action} from here. Open that companion's channels to change it, or reassign the bot.`,
      )
    }
    this.assertHere(accountId)
  }

  /** A bot that is placed nowhere passes. */
  assertNotElsewhere(accountId: string): void {
    if (this.get(accountId)?.connection) this.assertHere(accountId)
  }

  assertHere(accountId: string): void {
    const { here, connection } = this.botOwner(accountId)
    if (!here) throw new Error(this.elsewhereMessage(connection))
  }

  elsewhereMessage(connection: string | null): string {
    const [there, here] = [connection, this.connectionKey()].map(this.labelOf)
    return `This bot is set up for ${there}; it runs when Tallowmere is connected there. To use it on ${here} instead, connect to ${there}, remove the bot from its companion's channels, then come back and add it here.`
  }
}
