// What goes on beside the chats in the window: the phone, plans that come due, backups, memory and settings.
import type { BackupInfo } from '../../bridge/requests/backups.ts'
import { addFollowup, type Companion } from '../../e2e/fixture/lived-in-steps.ts'
import { ana, answeredWith } from '../../platform/messengers/fixture/messengers.ts'
import type { Chance, Household } from './household.ts'
import { answerTo, type Kind } from './ledger.ts'

/** The person allows it when they next look. */
const NEEDS_PERMISSION = '\n!call Bash {"command":"date >> schedule.log"}'

export const EVERY_MINUTE = 'Another minute has passed.'

const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString()

/** Ana writes, whether or not the application runs; on Discord directly, or in the server's `channel`. */
export function writeToBot({ profile, ledger }: Household, kind: 'telegram' | 'discord', channel?: string): string {
  const { telegram, discord } = profile.servers
  const mark = ledger.add(kind)
  const text = `This is ${mark}.\n!pause 200${answeredWith(kind, answerTo(mark))}`
  if (kind === 'telegram') telegram.write(ana, text)
  else discord.write(ana, channel ? `${discord.mention} ${text}` : text, { channel })
  // What is said in a server while a bot is away isn't kept for it; everything else is.
  if (!channel) ledger.confirm(mark)
  return mark
}

export function habits(household: Household): Promise<void>[] {
  const { profile, ledger } = household
  const { ask, servers, companions } = profile

  /** Puts something with a new mark into the application, for one of the companions. */
  const put = (kind: Kind, seconds: number, request: (mark: string, to: Asked) => Promise<unknown>) =>
    household.keepDoing(kind, seconds, async chance => {
      if (!household.isOpen) return
      const companion = chance.oneOf(household.reachable)
      const mark = ledger.add(kind, companion.id)
      await request(mark, { companion, chance })
      ledger.confirm(mark)
    })
  type Asked = { companion: Companion; chance: Chance }

  return [
    household.keepDoing(
      'telegram',
      5,
      () => household.resting !== companions.wren && writeToBot(household, 'telegram'),
    ),
    household.keepDoing('discord', 5, chance => {
      if (household.resting === companions.ada) return
      writeToBot(household, 'discord', chance.oneOf([undefined, undefined, ...servers.discordChannels]))
    }),
    household.keepDoing('desktop', 0.5, () => household.isOpen && household.collectNotifications()),

    put('reminder', 12, (title, { companion, chance }) => {
      const start = inSeconds(3600 + chance.between(0, 20))
      return ask.saveCalendarEvent({ title, start, reminderMinutes: 60, remindAgentId: companion.id })
    }),
    put('schedule', 12, (name, { companion, chance }) =>
      ask.addSchedule({
        agentId: companion.id,
        name,
        cron: '0 0 1 1 *',
        recurring: false,
        scheduledFor: inSeconds(chance.between(1, 20)),
        prompt: `This is ${name}.${chance.oneOf(['', NEEDS_PERMISSION])}${answeredWith('telegram', answerTo(name), { account_id: 'Pocket' })}`,
      }),
    ),
    put('checkin', 40, (summary, { companion }) => addFollowup(profile, companion, summary, inSeconds(1))),
    put('memory', 20, (name, { companion }) =>
      ask.writeMemoryFile(companion.id, `${name}.md`, `---\nname: note\ndescription: A note\n---\n\n${name}\n`),
    ),
    put('setting', 10, async (homeTown, { chance }) => {
      await checkLastSetting(household)
      await ask.updateSettings({ homeTown, theme: chance.oneOf(['light', 'dark'] as const) })
    }),

    household.keepDoing('backup', 15, async chance => {
      if (household.isOpen) await backUp(household, chance.oneOf(household.reachable).id)
    }),
    // The daily one comes due again with each new time.
    household.keepDoing('daily backup', 200, () =>
      ask.updateBackupSettings({ dailyAt: new Date(Date.now() + 60_000).toTimeString().slice(0, 5) }),
    ),
  ]
}

export async function backUp({ profile, ledger }: Household, agentId: string): Promise<BackupInfo> {
  const began = Date.now()
  ledger.count('backups begun', { agentId })
  const backup = await profile.ask.backUpNow(agentId)
  const note = whyNoChats(backup)
  ledger.backups.push({ agentId, began, bringsChatsBack: !note })
  ledger.count('backups done', { agentId, note })
  if (note && !/active turn|changed/.test(note)) ledger.fault(`A backup lacks more than a reply explains: ${note}`)
  return backup
}

/** Its note where it lacks the runtime's own files, from which alone chats are restored. */
export const whyNoChats = ({ omissions }: BackupInfo) => omissions.find(({ code }) => code === 'no-chats')?.text

/** A later change may have been saved without a word of it; an earlier one must never be back. */
export async function checkLastSetting({ profile, ledger }: Household): Promise<void> {
  const last = [...ledger.entries.values()].findLast(({ kind, confirmedAt }) => kind === 'setting' && confirmedAt)
  const { homeTown } = await profile.ask.getSettings()
  if (!last) return
  ledger.count('settings read again')
  if (homeTown < last.mark) ledger.fault(`The setting ${last.mark} was saved, and later read as "${homeTown}".`)
}
