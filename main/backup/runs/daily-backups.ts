// From the chosen time until the next day's, every companion gets one backup, as soon as the application is open. One made
// by hand counts, and so does one that failed. One that was cut short, by a quit or a drive that was pulled out, doesn't; and
// who was at work all the time gets another, with the chats, once it rests.
import { DEFAULT_BACKUP_SETTINGS } from '../../settings/backup-settings.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { BackupConfig } from '../../settings/stored-settings.ts'
import type { Clock } from '../../system/clock.ts'
import { every } from '../../system/every.ts'
import { safeBackupError } from '../backup-error.ts'
import type { BackupFolder } from '../folder/backup-folder.ts'
import type { BackupRuns } from './backup-runs.ts'

const TICK_MS = 60_000
const DAY_MS = 86_400_000

interface DailyServices {
  settings: Settings
  clock: Clock
  runs: Pick<BackupRuns, 'running' | 'isClosing' | 'backUpNow'>
  backupFolder: Pick<BackupFolder, 'isThere'>
  isAtWork(agentId: string): Promise<boolean>
  listAgents(): Promise<{ id: string; name: string }[]>
}

export class DailyBackups {
  readonly #services: DailyServices
  #isStarted = false

  constructor(services: DailyServices) {
    this.#services = services
  }

  startDailyRuns(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    const { clock } = this.#services
    let isUnderWay = false
    every(clock, TICK_MS, async () => {
      if (isUnderWay) return
      isUnderWay = true
      await this.dailyTick(new Date(clock.now())).catch(error => console.warn(`[backup] daily run: ${error.message}`))
      isUnderWay = false
    })
  }

  async dailyTick(now: Date): Promise<void> {
    const { settings, runs, backupFolder, isAtWork, listAgents } = this.#services
    const { daily, folder, dailyAt } = settings.backupSettings()
    const due = lastDueMoment(dailyAt, now)
    if (!daily || !folder || now < due) return
    for (const { id, name } of await listAgents().catch(() => [])) {
      const current = settings.backupSettings()
      if (!current.daily || current.folder !== folder || runs.isClosing) return
      const canAddChats = current.withoutChats[id] && !(await isAtWork(id))
      if ((attemptedInWindow(current, id, due, now) && !canAddChats) || runs.running.has(id)) continue
      // A drive that is connected later in the day still gets its backups.
      if (!(await backupFolder.isThere())) return
      // Without its note, an attempt would be made again every minute.
      if (!this.#noteAttempt(id, now)) return
      const lacksChats = await this.#backUp(id, name)
      const wasCutShort = runs.isClosing || !(await backupFolder.isThere())
      const { lastAutoAttempt, withoutChats } = settings.backupSettings()
      if (wasCutShort) delete lastAutoAttempt[id]
      else if (lacksChats) withoutChats[id] = true
      else delete withoutChats[id]
      settings.updateBackupSettings({ lastAutoAttempt, withoutChats })
    }
  }

  /** Gives whether the companion was at work for so long that its chats are missing. */
  async #backUp(agentId: string, name: string): Promise<boolean> {
    const { runs, isAtWork } = this.#services
    try {
      const { omissions } = await runs.backUpNow(agentId)
      return omissions.some(({ code }) => code === 'no-chats') && (await isAtWork(agentId))
    } catch (error) {
      console.warn(`[backup] ${name}: ${safeBackupError(error)}`)
      return false
    }
  }

  #noteAttempt(agentId: string, at: Date): boolean {
    const { settings } = this.#services
    try {
      const { lastAutoAttempt } = settings.backupSettings()
      settings.updateBackupSettings({ lastAutoAttempt: { ...lastAutoAttempt, [agentId]: at.toISOString() } })
      return true
    } catch (error) {
      console.warn(
        `[backup] daily run: the attempt could not be noted down, so none was made: ${safeBackupError(error)}`,
      )
      return false
    }
  }
}

function lastDueMoment(dailyAt: string, now: Date): Date {
  const [hour, minute] = (/^\d\d:\d\d$/.test(dailyAt) ? dailyAt : DEFAULT_BACKUP_SETTINGS.dailyAt)
    .split(':')
    .map(Number)
  const dueOn = (day: number) => new Date(now.getFullYear(), now.getMonth(), day, hour, minute)
  const today = dueOn(now.getDate())
  return now < today ? dueOn(now.getDate() - 1) : today
}

/** A time from a later day was noted by a clock that was wrong, and would stop the backups until then. */
const attemptedInWindow = ({ lastRun, lastAutoAttempt }: BackupConfig, agentId: string, due: Date, now: Date) =>
  [lastRun[agentId], lastAutoAttempt[agentId]]
    .map(at => Date.parse(at ?? ''))
    .some(at => at >= due.getTime() && at < now.getTime() + DAY_MS)
