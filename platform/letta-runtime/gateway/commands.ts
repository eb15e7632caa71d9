// What the application asks of the gateway. Each command changes only what it names, and its change is on disk when it
// is answered.
import { fieldsOf } from '../../../ground/is-record.ts'
import type { Json } from '../protocol/frames.ts'
import { text } from '../requests.ts'
import type { Channel } from './channel.ts'
import { type Account, DM_POLICIES, tokenOf } from './kept/accounts.ts'
import type { Route } from './kept/routes.ts'

/**
 * Starting a bot is the one command here that waits for something. The others run to their end in
 * one go and throw straight from the call, so a caller has to guard the call itself as well as the
 * promise it may give.
 */
type Command = (channel: Channel, asked: Json) => Promise<object> | object

const accountOf = (channel: Channel, asked: Json) => channel.accounts.get(text(asked, 'account_id'))

/** Every command but `channels_list`, which names no channel. */
export const commands: Record<string, Command> = {
  channel_accounts_list: channel => ({ accounts: channel.accounts.all.map(account => shown(channel, account)) }),

  // There is no earlier account, hence the empty one: its `personId` is undefined, so the first of
  // `allowed_users` becomes the person at once.
  channel_account_create(channel, asked) {
    return { account: shown(channel, channel.accounts.add(changesOf(fieldsOf(asked.account), {}))) }
  },

  channel_account_update(channel, asked) {
    const account = accountOf(channel, asked)
    const changes = changesOf(fieldsOf(asked.patch), account)
    return { account: shown(channel, channel.accounts.change(account.accountId, changes)) }
  },

  channel_account_bind(channel, asked) {
    channel.accounts.change(text(asked, 'account_id'), chatOf(asked))
    return {}
  },

  // The account is read again after the start, since `start` may just have saved a new `ownName`.
  // Only a literal `true` takes the bot over.
  async channel_account_start(channel, asked) {
    await channel.start(text(asked, 'account_id'), asked.takes_over === true)
    return { account: shown(channel, accountOf(channel, asked)) }
  },

  // `shown` runs after the stop, so the answer says `running: false` and no longer carries a
  // problem.
  channel_account_stop(channel, asked) {
    const account = accountOf(channel, asked)
    channel.stop(account.accountId)
    return { account: shown(channel, account) }
  },

  channel_account_delete(channel, asked) {
    channel.remove(accountOf(channel, asked).accountId)
    return {}
  },

  channel_get_config: (channel, asked) => ({ config: shown(channel, accountOf(channel, asked)) }),

  // A filter that is absent or null compares each route's id with itself and so lets every route
  // through.
  channel_routes_list: (channel, { agent_id, account_id }) => ({
    channel_id: channel.id,
    routes: channel.routes.all
      .filter(route => (agent_id ?? route.agentId) === route.agentId)
      .filter(route => (account_id ?? route.accountId) === route.accountId)
      .map(route => ({
        channel_id: channel.id,
        account_id: route.accountId,
        chat_id: route.chatId,
        chat_type: route.chatType,
        thread_id: route.threadId,
        name: route.name,
        handle: route.handle,
        sender_id: route.senderId,
        agent_id: route.agentId,
        conversation_id: route.conversationId,
        enabled: true,
      })),
  }),

  // Later spreads win. A route that is found keeps its fields, its present `chatId` included, even
  // when the screen named an earlier id; only companion and conversation are replaced. When none
  // is found, a new route without a thread is put.
  channel_route_update(channel, asked) {
    const { accountId } = accountOf(channel, asked)
    const chatId = text(asked, 'chat_id')
    channel.routes.put({ accountId, chatId, threadId: null, ...onlyRoute(channel, asked), ...chatOf(asked) })
    return {}
  },

  // With no such route `named` is undefined, which equals no route, so nothing is removed and the
  // answer is the same.
  channel_route_remove(channel, asked) {
    const named = onlyRoute(channel, asked)
    channel.routes.remove(route => route === named)
    return {}
  },

  // Unlike the list of routes, this one needs `account_id`: left out, it equals no request's
  // account, and the list is empty.
  channel_pairings_list: (channel, asked) => ({
    pending: channel.pairings
      .waiting()
      .filter(({ accountId, isDeclined }) => accountId === asked.account_id && !isDeclined)
      .map(request => ({
        account_id: request.accountId,
        code: request.code,
        sender_id: request.senderId,
        sender_name: request.senderName,
        chat_id: request.chatId,
        expires_at: request.expiresAt,
      })),
  }),

  channel_pairing_decline(channel, asked) {
    channel.pairings.decline(text(asked, 'code'))
    return {}
  },

  channel_pairing_bind(channel, asked) {
    const { accountId } = accountOf(channel, asked)
    // Read before anything is written, so that a call without a companion fails and leaves the
    // request waiting.
    const chat = chatOf(asked)
    const request = channel.pairings.waiting().find(found => found.accountId === accountId && found.code === asked.code)
    if (!request) throw new Error('That request is no longer waiting.')
    const { senderId, senderName: name, chatId, code } = request
    // The request goes last: what is cut off half-way can be approved again.
    const route = channel.routes.put({ accountId, chatId, threadId: null, chatType: 'direct', senderId, name, ...chat })
    channel.pairings.approve(accountId, senderId)
    channel.pairings.close(code)
    // Not awaited: the approval already stands, and the answer needn't hang on the platform. When
    // the bot isn't running or starting, the greeting is left out.
    void channel.bot(accountId)?.tell(route, 'You’re approved. What you write from now on will be answered.')
    return {}
  },
}

/**
 * `isRunning` can be taken off the channel here only because it is an arrow function held in a
 * field; an ordinary method would lose its `this`. The counts run over all bots of the channel
 * together.
 */
export const summaryOf = ({ id, kind, accounts, routes, pairings, isRunning }: Channel) => ({
  channel_id: id,
  display_name: kind.name,
  configured: accounts.all.some(tokenOf),
  running: accounts.all.some(({ accountId }) => isRunning(accountId)),
  pending_pairings_count: pairings.waiting().filter(({ isDeclined }) => !isDeclined).length,
  approved_users_count: pairings.approvals.read().length,
  routes_count: routes.all.length,
  config_schema: {
    fields: [{ key: 'token', label: 'Bot token', type: 'secret', required: true, scope: 'account', ...kind.tokenHint }],
  },
})

/**
 * The token goes out with the rest. The binding is spread last, nested and flat, so that a setting
 * named `agent_id` can't cover it; an account without a companion has none.
 */
function shown(channel: Channel, account: Account) {
  const { accountId, agentId, conversationId = 'default', token } = account
  const binding = agentId && { agent_id: agentId, conversation_id: conversationId }
  return {
    account_id: accountId,
    channel_id: channel.id,
    display_name: account.displayName,
    name: account.ownName,
    enabled: account.enabled === true,
    running: channel.isRunning(accountId),
    problem: channel.problemOf(accountId),
    configured: tokenOf(account) !== '',
    dm_policy: account.dmPolicy ?? 'pairing',
    allowed_users: account.allowedUsers ?? [],
    person_id: channel.personOn(account),
    config: { ...account.settings, token, ...(binding && { binding, ...binding }) },
  }
}

/**
 * Besides the settings, only what was named with a fitting type is given back: a wrong type is
 * passed over in silence, while an unknown `dm_policy` throws. Settings are merged one level deep,
 * so a new `allowed_channels` replaces the old one whole and its neighbours stay.
 */
function changesOf(fields: Json, { settings = {}, personId }: Partial<Account>): Partial<Account> {
  const { display_name, enabled, dm_policy, allowed_users, person_id, config } = fields
  const dmPolicy = DM_POLICIES.find(policy => policy === dm_policy)
  if (dm_policy !== undefined && !dmPolicy) throw new Error('There is no such policy for direct messages.')
  // The binding has a command of its own.
  const { token, binding: _binding, agent_id: _agent, conversation_id: _conversation, ...named } = fieldsOf(config)
  // The order counts: `person_id` comes after the guess from `allowed_users` and overrides it.
  // With `allowed_users` [42, 7] and no `personId` so far, the person becomes "42". An account
  // whose `personId` is null has had its say, and a later list names nobody.
  return {
    ...(typeof display_name === 'string' && { displayName: display_name }),
    ...(typeof enabled === 'boolean' && { enabled }),
    ...(dmPolicy && { dmPolicy }),
    ...(Array.isArray(allowed_users) && { allowedUsers: allowed_users.map(String) }),
    // The first who is ever allowed is the person, unless it is said otherwise.
    ...(Array.isArray(allowed_users) &&
      allowed_users.length > 0 &&
      personId === undefined && { personId: `${allowed_users[0]}` }),
    ...((typeof person_id === 'string' || person_id === null) && { personId: person_id }),
    ...(typeof token === 'string' && { token }),
    settings: { ...settings, ...named },
  }
}

/**
 * A companion must be named, while a missing or empty conversation becomes "default".
 */
function chatOf(asked: Json): Pick<Route, 'agentId' | 'conversationId'> {
  const { agent_id, conversation_id } = fieldsOf(asked.runtime)
  if (typeof agent_id !== 'string' || agent_id === '') throw new Error('No companion was named.')
  return { agentId: agent_id, conversationId: (typeof conversation_id === 'string' && conversation_id) || 'default' }
}

/**
 * Gives undefined when the chat has no route. Without `account_id` the routes of every bot on the
 * channel count, so a chat that two bots share throws just as one with several topics does.
 */
function onlyRoute({ routes }: Channel, { account_id, chat_id }: Json): Route | undefined {
  const found = routes.all.filter(
    // A screen may still name the group by the id that it had a moment ago.
    route =>
      [route.chatId, route.earlierChatId].includes(`${chat_id}`) && (account_id ?? route.accountId) === route.accountId,
  )
  if (found.length > 1) throw new Error('There are multiple routes for chat, one for each of its topics.')
  return found[0]
}
