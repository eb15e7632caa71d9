// What the place menu and its chip say.
import type { ExecutionView } from '../../bridge/records/execution.ts'
import type { ExecutionPlace } from '../../bridge/requests/execution.ts'

export const GETTING_READY = 'Getting the chosen place ready…'
const WHERE = 'Where this conversation runs'

export function chipName({ kind, name }: ExecutionPlace): string {
  if (kind === 'app') return 'This app'
  return kind === 'follow' ? "Where it's running" : name
}

function chosenLine(place: ExecutionPlace): string {
  if (place.moveBlocked) return `Saved destination: ${chipName(place)}. Its availability needs checking.`
  if (place.kind === 'follow') return 'Your next message goes where this conversation is already running.'
  if (place.kind === 'app') return 'The next message is set to run here, in this app.'
  return `The next message is set to go to ${place.name}.`
}

interface Whereabouts {
  /** Where the chat runs, or else where its next message goes. */
  marked?: ExecutionPlace
  tooltip: string
  /** For screen readers. */
  label: string
}

/** `defaultDevice` is the computer that the settings name for chats without a place of their own. */
export function whereabouts(
  places: ExecutionPlace[] = [],
  execution: ExecutionView | null | undefined,
  defaultDevice?: string,
): Whereabouts {
  const here = places.find(place => place.current)
  const next = places.find(place => place.selectedDestination)
  // Another computer may hold an idle chat for a while after the person has called it home.
  const isCalledHome = next?.kind === 'app' && here !== next
  if (here && !isCalledHome) {
    const tooltip = here.kind === 'app' ? 'Running in this app' : `Running on ${here.name}`
    return { marked: here, tooltip, label: `${tooltip}. Open to move this conversation.` }
  }
  if (next) {
    return { marked: next, tooltip: chosenLine(next), label: `${chosenLine(next)} Open this to change where it runs.` }
  }
  const impliedId = execution && impliedPlace(execution, defaultDevice)
  const implied = places.find(({ id }) => id === impliedId)
  return { marked: implied, tooltip: implied ? `Runs on: ${chipName(implied)}` : WHERE, label: WHERE }
}

/** Where the next message goes though nobody chose it; nowhere while the chat is held or waits for a choice. */
function impliedPlace(execution: ExecutionView, defaultDevice?: string): string | undefined {
  const { requiresDestination, followsOwner, status, selected } = execution
  if (requiresDestination) return undefined
  if (followsOwner) return 'follow'
  if (status === 'blocked') return undefined
  if (selected.kind === 'default') return defaultDevice ? `computer:${defaultDevice}` : 'app'
  return selected.kind === 'desktop' ? 'app' : undefined
}
