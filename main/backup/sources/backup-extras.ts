// A companion's surroundings, which a recovery and a handover need to see. What can't be read costs only its own section.
// Nothing is added to them: no copy of an older backup could take over, since its companion would seem changed. So each field
// is named here.
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { Connector } from '../../../bridge/requests/connectors.ts'
import type { Schedule, ScheduleRun } from '../../../bridge/requests/schedules.ts'
import type { SkillSummary } from '../../../bridge/requests/skills.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { safeBackupError, safeUrl } from '../backup-error.ts'
import type { ExtrasSection } from '../captured-parts.ts'
import type { ChannelInventory } from './channel-inventory.ts'
import { sanitizeBackupState } from './sanitize-state.ts'

/**
 * What backupExtras reads from. A reader reports failure by rejecting, which section or runsOf
 * then turns into an entry.
 */
export interface Surroundings extends Pick<ChannelInventory, 'captureChannelInventory'> {
  listSchedules(agentId: string): Promise<Schedule[]>
  listScheduleRuns(scheduleId: string): Promise<ScheduleRun[]>
  listConversations(agentId: string): Promise<ConversationSummary[]>
  listSkills(agentId: string): Promise<SkillSummary[]>
  listConnectors(agentId: string): Promise<{ connectors: Connector[]; lettaError: string | null }>
}

/** What every snapshot says of its own reach. */
const COVERAGE: Record<string, ExtrasSection> = {
  configurationCoverage: {
    items: [
      {
        mode: 'public-sdk-allowlist',
        excluded: ['credential fields', 'execution environment variables', 'unrecognized state fields'],
        secretsMayExistInUserContent: true,
      },
    ],
    limitation:
      'Configuration is an allowlisted recovery seed, not a complete export of every runtime setting or credential.',
  },
  continuationCoverage: {
    items: [
      {
        mode: 'artifact-dependent',
        note: 'Native context and compaction coverage requires native-state/manifest.json; Cloud context coverage requires the corresponding Agent File. Transcript summaries alone are not continuation state.',
      },
    ],
  },
  archivalPassages: {
    items: [
      {
        mode: 'artifact-dependent',
        note: 'Cloud passage content and provenance are exported to archival/passages.json when available. The recovery capsule preserves that archive; embeddings and live searchable archival stores are not recreated. The local backend has no equivalent archival store.',
      },
    ],
  },
}

/**
 * Starts all reads side by side and returns one entry per section. Promise.all would give up at
 * the first rejection, so each read is wrapped in section, which answers a failure with a result.
 */
export async function backupExtras(around: Surroundings, agentId: string): Promise<Record<string, ExtrasSection>> {
  // Asked once and shared, so that routes and bots come from the same look at the gateway; if it
  // fails, both sections say so.
  const channels = around.captureChannelInventory(agentId)
  const [scheduleRuns, channelRoutes, channelBots, conversationSettings, skills, connectors] = await Promise.all([
    section(async () => Promise.all((await around.listSchedules(agentId)).map(schedule => runsOf(around, schedule)))),
    section(async () => (await channels).routes),
    section(async () => (await channels).bots),
    section(async () => (await around.listConversations(agentId)).map(settingsOfChat)),
    section(async () => (await around.listSkills(agentId)).map(outlineOfSkill)),
    section(() => connectorsOf(around, agentId)),
  ])
  return { scheduleRuns, channelRoutes, channelBots, conversationSettings, skills, connectors, ...COVERAGE }
}

/**
 * An empty items list means that the read worked and found nothing. A read that failed gives one
 * component_unavailable item instead, and one that failed in part keeps what it got and adds an
 * error.
 */
async function section(read: () => Promise<unknown[]>): Promise<ExtrasSection> {
  try {
    // Sanitizing stands inside the try, so a failure there also costs this section alone.
    const items = sanitizeBackupState(await read())
    // Looks only at the items themselves: a schedule whose runs couldn't be read counts, while a
    // run that was read and had ended in an error lies deeper and doesn't.
    if (!items.some(item => isRecord(item) && item.error)) return { items }
    return { items, error: 'One or more components failed; see per-component errors in extras.json.' }
  } catch (failure) {
    const item = unavailable(failure)
    return { items: [item], error: item.error }
  }
}

const unavailable = (failure: unknown) => ({ code: 'component_unavailable', error: safeBackupError(failure) })

/**
 * Catches its own failure, since one rejection would otherwise lose every schedule of the section.
 * With schedules good and bad, where only bad fails, the section holds both, bad with empty runs
 * and a code.
 */
async function runsOf(around: Surroundings, { id: scheduleId, name }: Schedule) {
  try {
    const runs = await around.listScheduleRuns(scheduleId)
    return { scheduleId, name, runs: runs.map(({ at, status, error, summary }) => ({ at, status, error, summary })) }
  } catch (failure) {
    return { scheduleId, name, runs: [], error: safeBackupError(failure), code: 'schedule_runs_unavailable' }
  }
}

function settingsOfChat({ id, title, model, cwd, contextWindowLimit, channel, main }: ConversationSummary) {
  // JSON drops undefined fields, so null is written to show that nothing is set.
  const optional = { contextWindowLimit: contextWindowLimit ?? null, channel: channel ?? null }
  return { id, title, model, cwd, ...optional, main: main === true }
}

/**
 * The needs field appears only if the skill has it; spreading undefined adds nothing.
 */
const outlineOfSkill = ({ id, name, description, path, source, needs }: SkillSummary) => ({
  ...{ id, name, description, path, source },
  ...(needs && { needs: { programs: needs.programs, secrets: needs.secrets, setup: needs.setup } }),
})

/**
 * The list can hold connectors of other companions, hence the filter. A rejected listConnectors
 * fails the whole section, while lettaError keeps the connectors that did arrive.
 */
async function connectorsOf(around: Surroundings, agentId: string): Promise<unknown[]> {
  const { connectors, lettaError } = await around.listConnectors(agentId)
  const own = connectors.filter(({ agentIds }) => agentIds.includes(agentId)).map(outlineOfConnector)
  // Without those of the account the list isn't whole, and the backup must say so.
  return lettaError ? [...own, unavailable(lettaError)] : own
}

/** Arguments and the query of an address may hold keys. */
function outlineOfConnector({
  id,
  name,
  where,
  kind,
  command,
  args,
  url,
  envKeys,
  headerKeys,
  preset,
  tools,
}: Connector) {
  // For the arguments --key and sk-2 only the count 2 is kept, and an address that ends in
  // /mcp?key=sk-3 is cut to end in /mcp.
  const start = { command, argCount: args.length, url: safeUrl(url), envKeys, headerKeys }
  return { id, name, where, kind, ...start, preset, tools: tools.map(tool => tool.name) }
}
