// What a Discord bot may do in each server and channel, and how it treats other bots there.
import { type ChannelAccount, PLACE_MODES, type PlaceMode } from '../../../bridge/records/channels.ts'
import type { CompanionParticipation, DiscordPlaces } from '../../../bridge/requests/channels.ts'
import { fieldsOf } from '../../../ground/is-record.ts'
import { toAccount } from '../bots/account-view.ts'
import { withOwnedBot } from '../bots/bots.ts'
import { type DiscordBots, readConfig, writeConfig } from './discord-bots.ts'
import { TALKABLE } from './discord-reader.ts'

/**
 * Five to 25 digits without a leading zero. An id that passes can't be a name like `__proto__`
 * when it becomes an object key.
 */
const PLACE_ID = /^[1-9]\d{4,24}$/

type Group = Record<string, { mode: PlaceMode }>

const isPlaceMode = (mode: unknown): mode is PlaceMode => PLACE_MODES.includes(mode as PlaceMode)

function storedPlaces(value: unknown): { version: 1; servers: Group; channels: Group } {
  // A missing value or another version reads as no places at all, not as an error.
  const places = fieldsOf(value).version === 1 ? fieldsOf(value) : {}
  // Drops entries one by one: with a valid `123456` and an `abc`, the first stays. It builds new
  // objects, so a caller may edit the result, and what was dropped is gone from the store after
  // the next write.
  const sound = (group: unknown): Group =>
    Object.fromEntries(
      Object.entries(fieldsOf(group)).flatMap(([id, place]) => {
        const { mode } = fieldsOf(place)
        return PLACE_ID.test(id) && isPlaceMode(mode) ? [[id, { mode }]] : []
      }),
    )
  return { version: 1, servers: sound(places.servers), channels: sound(places.channels) }
}

async function readPlaces(bots: DiscordBots, accountId: string) {
  const { tallowmere_places, default_permission_mode: mode } = await readConfig(bots, accountId)
  return { places: storedPlaces(tallowmere_places), botMode: isPlaceMode(mode) ? mode : 'standard' }
}

export async function listDiscordPlaces(bots: DiscordBots, accountId: string, agentId: string): Promise<DiscordPlaces> {
  bots.records.assertBotOwnedBy(accountId, agentId, 'have its servers listed')
  const [{ places, botMode }, listed] = await Promise.all([
    readPlaces(bots, accountId),
    bots.reader.serverChannels(accountId),
  ])
  // A group has at least one channel, hence the `!`. A server whose channels are all of other
  // types still appears, with an empty list.
  const servers = [...Map.groupBy(listed, channel => channel.serverId)].map(([id, channels]) => ({
    id,
    name: channels[0]!.serverName,
    mode: places.servers[id]?.mode ?? null,
    channels: channels
      .filter(({ type }) => TALKABLE.includes(type))
      .map(({ id, name }) => ({ id, name, mode: places.channels[id]?.mode ?? null })),
  }))
  return { botMode, servers: servers.sort((a, b) => a.name.localeCompare(b.name)) }
}

/** Null: as the wider place has it. */
export async function setDiscordPlaceMode(
  bots: DiscordBots,
  accountId: string,
  place: { kind: 'server' | 'channel'; id: string },
  mode: PlaceMode | null,
  agentId: string,
): Promise<void> {
  const action = 'have its permissions changed'
  bots.records.assertBotOwnedBy(accountId, agentId, action)
  if (!PLACE_ID.test(place.id)) throw new Error("That isn't a Discord server or channel.")
  if (mode !== null && !isPlaceMode(mode)) throw new Error("That isn't a permission mode.")
  // Turns 'server' into 'servers', the key that `storedPlaces` uses.
  const group = `${place.kind}s` as const
  await withOwnedBot(bots, accountId, agentId, action, async () => {
    // Read inside the callback, not before it: the whole map is written back, so an older copy
    // would undo a change made to another place in the meantime.
    const { places } = await readPlaces(bots, accountId)
    // No entry is how "as the wider place" is stored; `listDiscordPlaces` gives null for it.
    if (mode === null) delete places[group][place.id]
    else places[group][place.id] = { mode }
    await writeConfig(bots, accountId, { tallowmere_places: places })
    // Reads the stored value back through the same filter. A missing entry becomes null, so one
    // comparison covers both setting and removing.
    const kept = (await readPlaces(bots, accountId)).places[group][place.id]?.mode ?? null
    if (kept !== mode) throw new Error("Letta didn't keep that setting. Nothing was changed.")
  })
}

export function setDiscordCompanionParticipation(
  bots: DiscordBots,
  accountId: string,
  policy: CompanionParticipation,
  agentId: string,
): Promise<ChannelAccount> {
  return withOwnedBot(bots, accountId, agentId, 'have its Discord companion participation changed', async () => {
    const { account } = await writeConfig(bots, accountId, { tallowmere_companion_policy: policy })
    return toAccount(bots, account, agentId)
  })
}
