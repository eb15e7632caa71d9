// The window's words for a chat that moves from one place to another.
import type { MoveState } from '../../bridge/records/execution.ts'

export interface MoveNotice {
  line: string
  detail: string
  tone: 'progress' | 'warning' | 'error'
  /** The move has come to rest. */
  settled: boolean
}

/**
 * Location is reported apart from the phase, so a failed move can still say where the chat runs.
 * Any value other than the two known ones is told as unconfirmed.
 */
function whereItIs({ location, place }: MoveState): string {
  if (location === 'source') return 'It did not move: it stays wherever it already was.'
  if (location === 'destination') return `It is running on ${place.name}.`
  return 'Which computer is running it has not been confirmed.'
}

/**
 * Builds the notice from the phase, and adds the location sentence to the detail in every case.
 */
export function moveNotice(move: MoveState | undefined): MoveNotice | undefined {
  // A move marked as left behind gives no notice, whatever its phase.
  if (!move || move.leftBehind) return
  const place = move.place.name
  const where = whereItIs(move)
  // Carries its own leading space, so the details below can append it directly and show no double
  // space when there is no error.
  const reason = move.error ? ` ${move.error}` : ''
  // Notices made here leave out `move.error`; only the warnings and the failure append it.
  // Unsettled is the default, so a phase that ends the move has to pass true.
  const progress = (line: string, detail: string, settled = false): MoveNotice => ({
    line,
    detail,
    tone: 'progress',
    settled,
  })

  switch (move.phase) {
    case 'requested':
      return progress(
        `Moving to ${place}…`,
        `Letta has been asked to move this conversation. Nothing has moved yet. ${where}`,
      )
    case 'waiting-source':
      return progress(
        `Moving to ${place} — finishing here first`,
        `This computer is finishing the work it already took on, then hands the conversation over. ${where}`,
      )
    case 'starting':
      return progress(`Moving to ${place} — starting up there`, `${place} is taking the conversation on. ${where}`)
    case 'connecting':
      return progress(
        `Moving to ${place} — connecting`,
        `The move itself is done. Tallowmere is connecting to ${place} so Stop and approvals work here again; until then they are only available in Letta. ${where}`,
      )
    case 'attached':
      // The one progress notice that is settled: the chat runs there and is connected.
      return progress(
        `Running on ${place}`,
        `Tallowmere is connected to ${place}, so Stop and approvals work here. ${where} Its model, permissions, tools and files are ${place}'s, not this computer's.`,
        true,
      )
    case 'unconfirmed':
      // Stays unsettled although it is a warning, because the outcome is still open.
      return {
        line: `Moving to ${place} — not confirmed`,
        detail: `Tallowmere did not hear back about the move, so it does not know whether it started. It will not ask again, because asking twice could move the conversation twice. ${where} Check the conversation in Letta.${reason}`,
        tone: 'warning',
        settled: false,
      }
    case 'unobserved':
      // Settled even though the work may go on, since this describes a lost connection and not a
      // stopped turn. Only a known destination lets the line say that the chat moved.
      return {
        line:
          move.location === 'destination' ? `Moved to ${place} — can't follow it` : "Can't follow this conversation",
        detail: `Tallowmere could not connect to ${place}, so Stop and approvals are not available here — use Letta for those. ${where} Nothing was cancelled, and the work may still be running.${reason}`,
        tone: 'warning',
        settled: true,
      }
    // Takes 'failed' and any phase without a case above. A new phase therefore reads as an error
    // until it gets its own case.
    default:
      return {
        line: `Couldn't move to ${place}`,
        detail: `${where}${reason} Nothing was resent, and anything you had typed is still here.`,
        tone: 'error',
        settled: true,
      }
  }
}
