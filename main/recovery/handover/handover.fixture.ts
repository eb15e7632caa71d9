// A companion with schedules and bots, its backup and its restored copy: on the real runtime and gateway, which reach
// the played Telegram and Discord.

import { onTestFinished, vi } from 'vitest'
import type { ChannelAccess, ChannelId } from '../../../bridge/records/channels.ts'
import type { RecoveryCapability } from '../../../bridge/records/recovery.ts'
import type { ScheduleInput } from '../../../bridge/requests/schedules.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { ana, answeredWith, startMessengers } from '../../../platform/messengers/fixture/messengers.ts'
import { settledChannelInventory } from '../../backup/sources/channel-inventory.ts'
import { soon } from '../../channels/channels.fixture.ts'
import { chatModeHelpers } from '../../chat/bot-chats.ts'
import { channelHandlers } from '../../requests/handlers/channels.ts'
import { runtimeIdle } from '../../runtime/control-probes.ts'
import { recoveryFixture } from '../fixture/recovery.ts'

/**
 * The order decides which bit stands for which capability in the test of the subsets: `manual` is
 * bit 0, `channels` bit 2.
 */
export const EVERYTHING: RecoveryCapability[] = ['manual', 'schedules', 'channels']

/**
 * Starts the played messengers first, since `recoveryFixture` is given their `env`. The source is
 * selected and has been sent one message before a test begins. The result is the recovery fixture
 * with more on top, so a test can also spy on its parts.
 */
export async function handoverFixture() {
  const messengers = await startMessengers()
  onTestFinished(messengers.close)
  vi.stubEnv('TALLOWMERE_DISCORD_API_URL', messengers.env.TALLOWMERE_DISCORD_API_URL)
  const fixture = await recoveryFixture({}, messengers.env)
  const { live, settings, channels, schedules, fences, conversations, road, gate } = fixture
  const inventory = settledChannelInventory(channels, settings)
  // `inventory` needs the fixture's own `channels` and `settings`, so it can be put in only now.
  fixture.surroundings.captureChannelInventory = inventory.captureChannelInventory
  fixture.surroundings.listConversations = agentId => conversations.listConversations(agentId)
  fixture.serve({ chatModeHelpers: chatModeHelpers(live, () => {}) })
  const ask = channelHandlers({ channels, recovery: gate, road })
  const source = await fixture.newCompanion()
  settings.setAgentId(source)
  await fixture.say(source, '!say Good morning')

  /** Waits until the runtime has finished what a bot or a schedule began. */
  const atRest = (agent_id: string) =>
    eventually(async () => {
      // An error makes `eventually` try again; its text is the chat that is still busy. The main
      // chat goes by the id `default` in the runtime.
      for (const { id, main } of await conversations.listConversations(agent_id)) {
        if (!(await runtimeIdle(live.control, { agent_id, conversation_id: main ? 'default' : id })))
          throw new Error(id)
      }
    })

  /** What the companion can do: take a message, and which of its schedules and bots run. */
  async function dutiesOf(agentId: string) {
    // Schedules and routes are sorted, so two results can be compared whole. A bot that the
    // inventory attributes to another companion gets a question mark, which makes such a
    // comparison fail instead of hiding it.
    const { bots, routes } = await inventory.captureChannelInventory(agentId)
    return {
      selected: settings.getSettings().agentId === agentId,
      locked: fences.isAgentRecoveryFenced(agentId),
      schedules: (await schedules.listSchedules(agentId)).map(({ name, status }) => `${name} ${status}`).sort(),
      bots: bots.map(
        bot => `${bot.name} ${bot.running ? 'running' : 'off'}${bot.ownerAgentId === agentId ? '' : ' ?'}`,
      ),
      routes: routes.map(({ chatId, conversationId }) => `${chatId} ${conversationId}`).sort(),
    }
  }

  async function addBot(channelId: ChannelId, name: string, token: string, access: ChannelAccess = 'open') {
    await ask.setupChannel({ channelId, agentId: source, name, access, config: { token } })
    return (await ask.listChannelAccounts(channelId, source)).find(bot => bot.name === name)!.accountId
  }

  return {
    ...fixture,
    ...{ telegram: messengers.telegram, discord: messengers.discord, ask, source, atRest, dutiesOf },
    addBot,
    /** A Telegram bot that has answered Ana. */
    async addPhone() {
      const phone = messengers.telegram.newBot()
      const bot = await addBot('telegram', 'Pocket', phone.token)
      phone.write(ana, answeredWith('telegram', 'Hello Ana'))
      // Until the answer is there, the chat with Ana may not be, and a backup could miss it.
      await soon(() => phone.textsIn(ana.id)).toEqual(['Hello Ana'])
      return { phone, bot }
    },
    // Due at 3:00 on 29 February unless `input` says otherwise, so it doesn't fire by itself
    // during a test on any other day.
    addSchedule: (prompt: string, input: Partial<ScheduleInput> = {}) =>
      schedules.addSchedule({ agentId: source, name: prompt, cron: '0 3 29 2 *', recurring: true, prompt, ...input }),

    /** Backs the source up and restores it. */
    async makeCopy() {
      // What the runtime still wrote after the backup would count as a change of the source, and
      // that stops a handover.
      await atRest(source)
      const { id } = await fixture.backupRuns.backUpNow(source)
      const { copy, receipt } = await fixture.restore({ agentId: source, id })
      const preview = () => fixture.previewRecoveryHandover(receipt.id)
      const handOver = async (approved = EVERYTHING) =>
        fixture.confirmRecoveryHandover((await preview()).token, approved)
      return { copy, receipt, preview, handOver }
    },
  }
}
