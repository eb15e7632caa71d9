// The whole room on a real runtime and the built gateway, with Telegram and Discord played, asked as the window asks.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import type { ChannelAccess, ChannelId } from '../../bridge/records/channels.ts'
import { startMessengers } from '../../platform/messengers/fixture/messengers.ts'
import type { Person } from '../../platform/messengers/fixture/played-bot.ts'
import { chatModeHelpers } from '../chat/bot-chats.ts'
import { liveFixture } from '../live/live.fixture.ts'
import { MutationGate } from '../recovery/mutation-gate.ts'
import { RecoveryFences } from '../recovery/recovery-fences.ts'
import { channelHandlers } from '../requests/handlers/channels.ts'
import { createChannels } from './create-channels.ts'

/**
 * Polls in real time, every 20 ms for up to 20 seconds; the manual clock has no say in it. The
 * assertion made on it must be awaited.
 */
export const soon = <Value>(read: () => Value) => expect.poll(read, { timeout: 20_000, interval: 20 })

/** `fault`: rules for the gateway, see platform/letta-runtime/gateway/faults.ts. `stored`: the settings. */
export async function channelsFixture({ fault = '', stored = {} } = {}) {
  const messengers = await startMessengers()
  onTestFinished(messengers.close)
  // For code in this process; `liveFixture` gets the same address through `env` below.
  vi.stubEnv('TALLOWMERE_DISCORD_API_URL', messengers.env.TALLOWMERE_DISCORD_API_URL)
  const clock = new ManualClock(Date.now())
  const fixture = await liveFixture({ stored, env: { ...messengers.env, CHANNEL_GATEWAY_FAULT: fault }, clock })
  const { live, program } = fixture
  const installedAt = { packaged: false, resources: '', appPath: fixture.folder, mainFolder: fixture.folder }
  const { channels, forLowerRooms, atQuit } = createChannels({ live, program, installedAt })
  // Vitest runs these in reverse order, so the gateway is shut down before the messengers it talks
  // to are closed.
  onTestFinished(atQuit.close[0]!)
  fixture.serve({ ...forLowerRooms, chatModeHelpers: chatModeHelpers(live, () => {}) })
  const recovery = new MutationGate()
  const fences = new RecoveryFences(join(fixture.folder, 'recovery-fences.json'))
  const ask = channelHandlers({ channels, recovery, road: { fences } })
  const wren = await fixture.newCompanion()

  const refusals: { type: string; after: number }[] = []
  const { gatewayRequest } = channels
  // Replaces the function on `bots` alone: what asks through `bots.gatewayRequest` can be refused,
  // while `channels.gatewayRequest` and `restart` keep the plain one.
  channels.bots.gatewayRequest = async (type, body) => {
    const refusal = refusals.find(refusal => refusal.type === type && refusal.after >= 0)
    // Counts down with each matching command: an `after` of 2 lets two pass, throws at 0 and ends
    // at -1, where `find` no longer picks it. So a rule refuses once, and of two rules for one
    // type the second begins when the first is spent.
    if (refusal && refusal.after-- === 0) throw new Error('Refused.')
    return gatewayRequest(type, body)
  }

  const root = join(program.effectiveRuntimeHome(), '.letta', 'channels')
  const setUp = (channelId: ChannelId, token: string, access: ChannelAccess = 'open', agentId = wren) =>
    ask.setupChannel({ channelId, agentId, name: 'Pip', access, config: { token } })
  // Gives `undefined` when the bot isn't in the viewer's list.
  const listed = async (channelId: ChannelId, accountId: string, viewer = wren) =>
    (await ask.listChannelAccounts(channelId, viewer)).find(bot => bot.accountId === accountId)

  return {
    ...fixture,
    telegram: messengers.telegram,
    discord: messengers.discord,
    clock,
    channels,
    recovery,
    fences,
    ask,
    wren,
    root,
    setUp,
    listed,
    // Read anew at each call, as a restart brings another process.
    gatewayPid: (): number =>
      JSON.parse(readFileSync(join(root, '.tallowmere-gateway.owner/owner.json'), 'utf8')).childPid,
    /** One command of this type fails, after so many have passed. */
    refuse: (type: string, after = 0) => void refusals.push({ type, after }),
    /** A new runtime and a new gateway, as after a restart; completes once the bots' owners are settled. */
    async restart(): Promise<void> {
      // The order matters: the request brings up the new gateway, whose readiness begins a new
      // settling. Asking `whenSettled` earlier could give back the previous one, long done.
      await live.connection.reconnect()
      await gatewayRequest('channels_list')
      await channels.whenSettled()
    },
    /** Waits for the person's request, and approves it. */
    async approve(channelId: ChannelId, { id }: Person): Promise<void> {
      const request = async () => (await ask.listPairings(channelId, wren)).find(({ senderId }) => senderId === `${id}`)
      await soon(request).toBeDefined()
      // Asked again, because `soon` only asserts and hands no value back.
      const { accountId, code } = (await request())!
      await ask.approvePairing({ channelId, accountId, code, agentId: wren })
    },
  }
}
