// The places of a chat as the menu lists them, each with the reason why it can't be chosen now.
import type { ExecutionTarget } from '../../../bridge/records/execution.ts'
import type { ComputerSummary, ExecutionPlace } from '../../../bridge/requests/execution.ts'
import { APP_PLACE_ID, CLOUD_PLACE_ID, computerPlaceId, FOLLOW_PLACE_ID, THIS_PC_PLACE_ID } from './place-ids.ts'

export const NEEDS_CLOUD = 'Moving a conversation while it runs needs Ruror Oviva.'
const NOT_VERIFIED =
  "Tallowmere couldn't verify whether this conversation is running. Check again before choosing where it runs."
/**
 * Keyed by ownerState. 'here' needs no text, since place() refuses a current entry by itself, and
 * 'held' has none because nothing runs there that would have to finish.
 */
const APP_REFUSALS = {
  elsewhere: 'This conversation is running somewhere right now. Continue it there, or wait until it finishes.',
  unknown: NOT_VERIFIED,
  here: null,
  held: null,
  idle: null,
}

/**
 * All that executionPlaces goes by. It reads nothing itself, so the same facts give the same menu.
 */
export interface PlaceFacts {
  computers: ComputerSummary[]
  /** This computer, while Remote Access is on. */
  listener: { deviceId: string; name: string } | null
  /** Where the chat is seen to run now. */
  observedDeviceId: string | null
  observedIsCloud: boolean
  /** The person's choice on record. */
  chosen: ExecutionTarget | null
  backendIsCloud: boolean
  conversationIsNew: boolean
  channelRefusal: string | null
  /** Somebody else may hold a conversation in which nothing runs: the person may take it home. */
  ownerState: 'here' | 'elsewhere' | 'held' | 'idle' | 'unknown'
  /** Whoever has the conversation can be handed a message. */
  ownerTakesMessages: boolean
  /** A reply or a send of this application has the chat. */
  heldHere: boolean
}

interface Entry extends Pick<ExecutionPlace, 'id' | 'kind' | 'name'> {
  online?: boolean
  current?: boolean
  selected: boolean
  /**
   * Null, false and undefined all mean no refusal, which lets entries write a condition followed
   * by && and the text.
   */
  refusal?: string | null | false
}

/**
 * Staying comes before moving. A blanket refusal replaces the own refusal of every destination but
 * leaves the ways to stay alone: with an unknown owner, an offline computer says that nothing
 * could be verified, not that it is offline.
 */
export function executionPlaces(facts: PlaceFacts): ExecutionPlace[] {
  const blanket = blanketRefusal(facts)
  return [
    ...(facts.backendIsCloud && !facts.conversationIsNew ? waysToStay(facts) : []),
    ...destinations(facts).map(entry => ({ ...entry, refusal: blanket ?? entry.refusal })),
  ].map(place)
}

/** The choices that move nothing. */
function waysToStay({ ownerState, ownerTakesMessages, heldHere, chosen }: PlaceFacts): Entry[] {
  const follow: Entry = {
    id: FOLLOW_PLACE_ID,
    kind: 'follow',
    name: "Continue where it's running",
    selected: chosen?.kind === 'follow-owner',
    refusal: heldHere && 'This chat is still working here. Wait for it to finish, then choose again.',
  }
  const app: Entry = {
    id: APP_PLACE_ID,
    kind: 'app',
    name: 'Run in this app',
    selected: chosen?.kind === 'desktop',
    current: ownerState === 'here',
    refusal: APP_REFUSALS[ownerState],
  }
  // Following makes sense only when somebody else has the chat, and only if they can be handed a
  // message; otherwise running in this app is the one way to stay.
  const isElsewhere = ownerState === 'elsewhere' || ownerState === 'held'
  return isElsewhere && ownerTakesMessages ? [follow, app] : [app]
}

function destinations({ computers, listener, observedDeviceId, observedIsCloud, chosen }: PlaceFacts): Entry[] {
  const isChosen = (deviceId: string) => chosen?.kind === 'computer' && chosen.deviceId === deviceId
  // This computer has its own entry, so it is taken out here. While it has no listener nothing
  // matches, and its device may appear among the others.
  const others = computers.filter(({ deviceId }) => deviceId !== listener?.deviceId)
  // With no listener and nothing observed, this computer's comparison is undefined against null,
  // which is false, so it isn't shown as current.
  return [
    {
      id: THIS_PC_PLACE_ID,
      kind: 'this-pc',
      name: listener?.name ?? 'This computer',
      online: listener !== null,
      current: listener?.deviceId === observedDeviceId,
      selected: listener !== null && (chosen?.kind === 'desktop-listener' || isChosen(listener.deviceId)),
      refusal:
        !listener && "This computer isn't registered with Letta as a destination. Turn on Remote Access for it first.",
    },
    {
      id: CLOUD_PLACE_ID,
      kind: 'cloud',
      name: 'Ruror Oviva',
      current: observedIsCloud,
      selected: chosen?.kind === 'cloud',
    },
    ...others.map(
      ({ deviceId, name, status }): Entry => ({
        id: computerPlaceId(deviceId),
        kind: 'computer',
        name,
        online: status === 'online',
        current: deviceId === observedDeviceId,
        selected: isChosen(deviceId),
        refusal: status !== 'online' && `${name} is offline. Start its Letta listener, then move the conversation.`,
      }),
    ),
  ]
}

/**
 * The first match wins, so the order decides what the person reads: an unknown owner comes before
 * channel routes, those before the backend, and a new conversation comes last.
 */
function blanketRefusal({ ownerState, channelRefusal, backendIsCloud, conversationIsNew }: PlaceFacts): string | null {
  if (ownerState === 'unknown') return NOT_VERIFIED
  if (channelRefusal) return channelRefusal
  if (!backendIsCloud) return NEEDS_CLOUD
  return conversationIsNew ? "Send a message first; there's no conversation to move yet." : null
}

/**
 * Entries that don't say whether they are online, such as the cloud, count as online. The two
 * optional flags are left out when they don't apply, not set to false.
 */
function place({ online = true, current = false, selected, refusal, ...named }: Entry): ExecutionPlace {
  // An entry's refusal goes before the remark that the chat runs there: a current computer that is
  // offline is reported as offline.
  const moveBlocked = refusal || (current && 'This conversation is already running here.')
  return {
    ...named,
    online,
    current,
    ...(selected && { selectedDestination: true }),
    ...(moveBlocked && { moveBlocked }),
  }
}
