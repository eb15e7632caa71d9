// A new bot for a companion: made, recorded, bound and started, or gone again.
import type { ChannelAccount } from '../../../bridge/records/channels.ts'
import type { NewBot } from '../../../bridge/requests/channels.ts'
import { fieldsOf, listOf, textOf } from '../../../ground/is-record.ts'
import { setChannelAccess } from './access.ts'
import { type GatewayAccount, toAccount } from './account-view.ts'
import { gatewayAccounts, listChannelAccounts } from './accounts.ts'
import { neighboursAmong } from './bot-records.ts'
import { addressOf, type Bots, knownCompanions, mainChatOf, withOwnedBot } from './bots.ts'
import { channelPermissionConfig } from './permission-mode.ts'
import { friendlyChannelError } from './start-failures.ts'

const DEFAULT_PARTICIPATION = { version: 1, ambient: true, mentions: true }

export class BotSetup {
  readonly #bots: Bots
  /** A bot has no queue before it has an id: the fingerprints of the tokens that are being set up keep two apart. */
  readonly #claimingTokens = new Set<string>()
  readonly #areAllHome: () => Promise<boolean>
  #onChannelsUsed = () => {}

  /** `areAllHome` waits until it is known which bots of earlier sign-ins are at home here; false: that can't be told. */
  constructor(bots: Bots, areAllHome: () => Promise<boolean>) {
    this.#bots = bots
    this.#areAllHome = areAllHome
  }

  setOnChannelsUsed = (listener: () => void): void => {
    this.#onChannelsUsed = listener
  }

  setupChannel = async (input: NewBot): Promise<ChannelAccount> => {
    if (!input.agentId) throw new Error('No companion was named for this bot.')
    const token = textOf(input.config.token).trim()
    if (!token) return this.#create(input)
    const fingerprint = this.#bots.settings.channelTokenFingerprint(token)
    const clash = this.#claimToken(fingerprint, await this.#botsWith(fingerprint, input))
    if (clash) return this.#refuse(clash)
    try {
      const former = await this.#formerOf(input, token)
      return await (former ? this.#renew(former, input, fingerprint) : this.#create(input, fingerprint))
    } finally {
      this.#claimingTokens.delete(fingerprint)
    }
  }

  async #create(input: NewBot, tokenFingerprint?: string): Promise<ChannelAccount> {
    const bots = this.#bots
    const { settings, records, gatewayRequest } = bots
    const { channelId, agentId, access } = input
    const connection = records.connectionKey()
    const neighbours = neighboursAmong((await knownCompanions(bots)) ?? new Set())
    const created = await gatewayRequest('channel_account_create', {
      channel_id: channelId,
      account: accountOf(bots, input),
    })
    const accountId = textOf(fieldsOf(created.account).account_id)
    if (!accountId) throw new Error("The runtime didn't create the account.")
    const bot = addressOf(channelId, accountId)

    return bots.withBot(accountId, async () => {
      try {
        settings.markChannelsUsed()
        if (access === 'just-me') settings.setChannelJustMe(accountId, true)
        const owned = { connection, agentId, neighbours }
        records.set(accountId, { channelId, ...owned, owner: 'tallowmere', wanted: true, tokenFingerprint })
        this.#onChannelsUsed()
        await gatewayRequest('channel_account_bind', { ...bot, runtime: mainChatOf(agentId) })
        const started = await gatewayRequest('channel_account_start', { ...bot, takes_over: true })
        return toAccount(bots, started.account ?? created.account, agentId)
      } catch (error) {
        // If this fails too, the bot is listed as belonging to nobody, and the person can remove it there.
        await gatewayRequest('channel_account_delete', bot).catch(() => {})
        settings.forgetChannelBot(accountId)
        throw new Error(friendlyChannelError(channelId, error))
      }
    })
  }

  /** The companion's own bot that the token is a new one of: a bot has only one, and both platforms begin it with its id. */
  async #formerOf({ channelId, agentId }: NewBot, token: string): Promise<GatewayAccount | undefined> {
    const idIn = (token: string) => token.trim().split(/[:.]/, 1)[0]
    return (await gatewayAccounts(this.#bots, channelId)).find(
      ({ account_id, config }) =>
        this.#bots.records.ownerHere(textOf(account_id)) === agentId &&
        idIn(textOf(fieldsOf(config).token)) === idIn(token),
    )
  }

  /** After its token was revoked. It keeps its chats and the people who were let in. */
  #renew(former: GatewayAccount, input: NewBot, tokenFingerprint: string): Promise<ChannelAccount> {
    const bots = this.#bots
    const { channelId, agentId, access } = input
    const bot = addressOf(channelId, textOf(former.account_id))
    async function change(patch: object, starts: boolean) {
      await bots.gatewayRequest('channel_account_stop', bot)
      const changed = await bots.gatewayRequest('channel_account_update', { ...bot, patch })
      return starts ? bots.gatewayRequest('channel_account_start', { ...bot, takes_over: true }) : changed
    }
    return withOwnedBot(bots, bot.account_id, agentId, 'be started', async () => {
      const { dm_policy: _, ...news } = accountOf(bots, input)
      const started = await change(news, true).catch(async error => {
        // The token that it has may well be the good one.
        const { display_name = '', enabled, config, running } = former
        await change({ display_name, enabled, config }, running === true).catch(() => {})
        throw new Error(friendlyChannelError(channelId, error))
      })
      bots.records.change(bot.account_id, { wanted: true, tokenFingerprint })
      // The form begins with "just me", which mustn't shut out those whom the person has approved.
      return access === 'just-me' && former.dm_policy !== 'open'
        ? toAccount(bots, started.account, agentId)
        : setChannelAccess(bots, bot, access, listOf(former.allowed_users).map(String), agentId)
    })
  }

  async #botsWith(fingerprint: string, { channelId, agentId }: NewBot): Promise<ChannelAccount[]> {
    const { records } = this.#bots
    const list = async () =>
      (await listChannelAccounts(this.#bots, channelId, agentId)).filter(
        ({ accountId }) => records.get(accountId)?.tokenFingerprint === fingerprint,
      )
    const found = await list()
    if (!found.some(({ connection }) => records.isOfOtherSignIn(connection))) return found
    if (await this.#areAllHome()) return list()
    throw new Error(
      `That's the same bot as "${found[0]!.name}", and whether that one belongs to this account can't be told while the companions can't be listed. Try again in a moment.`,
    )
  }

  /**
   * Gives the bot that has the token already. One of an earlier sign-in doesn't count: it may be this
   * very account's, whose companions are all gone, and then nobody could ever free the token. If it is another account's, it
   * stays as it is, and each of the two answers while its account is signed in.
   */
  #claimToken(fingerprint: string, accounts: ChannelAccount[]): ChannelAccount | undefined {
    const clash = accounts.find(({ connection }) => !this.#bots.records.isOfOtherSignIn(connection))
    if (clash) return clash
    if (this.#claimingTokens.has(fingerprint)) {
      throw new Error(
        'That bot is being set up already. Give it a moment, then look in Channels before adding it again.',
      )
    }
    this.#claimingTokens.add(fingerprint)
    return undefined
  }

  async #refuse(clash: ChannelAccount): Promise<never> {
    const { records } = this.#bots
    const same = `That's the same bot as "${clash.name}"`
    if (clash.mine) {
      throw new Error(
        `${same}, which already answers for this companion. One bot can only be in one place, so there's nothing to add.`,
      )
    }
    if (clash.connection !== null && !clash.here)
      throw new Error(`${same}. ${records.elsewhereMessage(clash.connection)}`)
    const companions = await knownCompanions(this.#bots)
    if (clash.ownerAgentId && companions?.has(clash.ownerAgentId) === false) {
      throw new Error(
        `${same}, whose companion was deleted. Remove it first: it stands on this page under “Not assigned to a companion”.`,
      )
    }
    throw new Error(
      clash.unclaimed
        ? `${same}, which is already set up here but isn't assigned to a companion yet. Claim that one for this companion instead of adding it again.`
        : `${same}, which is already set up here for another companion. One bot can only answer for one companion, so add a different bot, or move that one to this companion.`,
    )
  }
}

function accountOf(bots: Bots, { channelId, name, access, config, companionParticipation }: NewBot) {
  const forDiscord = channelId === 'discord' && {
    tallowmere_companion_policy: companionParticipation ?? DEFAULT_PARTICIPATION,
  }
  return {
    ...(name.trim() && { display_name: name.trim() }),
    enabled: true,
    dm_policy: access === 'open' ? 'open' : 'pairing',
    config: { ...config, ...forDiscord, ...channelPermissionConfig(bots, channelId) },
  }
}
