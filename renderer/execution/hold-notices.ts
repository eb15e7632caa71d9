// Why a chat's messages wait, and whether it works in a folder of this computer.
import type { ExecutionView } from '../../bridge/records/execution.ts'
import type { SettingsView } from '../../bridge/records/settings.ts'
import { isOutOfReach } from '../store/out-of-reach.ts'

/**
 * Returns nothing unless the chat is blocked. Among blocked chats, an accepted message is told
 * first, then an unconfirmed one, then the general reason.
 */
export function executionHoldNotice(execution: ExecutionView | undefined): string | undefined {
  if (execution?.status !== 'blocked') return
  // Has to come before the plain check for a pending delivery, which would also match and call an
  // accepted message unconfirmed.
  if (execution.pendingDelivery?.superRunId) {
    const notice =
      'Your message was accepted at its current destination. Tallowmere is still confirming completion; a response may appear before that check finishes. Do not resend it. New messages will wait.'
    return isOutOfReach({ execution }) ? `${notice} Use the current destination for approvals or Stop.` : notice
  }
  if (execution.pendingDelivery) {
    return 'Delivery of the submitted message is not yet confirmed. Tallowmere is checking the existing submission; do not resend it. New messages will wait.'
  }
  // An empty detail also falls back to the general sentence, so the notice never starts blank.
  const detail = execution.detail || 'Execution ownership is unresolved.'
  return `${detail} New messages will wait; this window cannot follow, stop, or approve the native turn elsewhere.`
}

/**
 * Speaks only when a destination is required. The hold and the running reply are checked first, so
 * the person isn't invited to choose a place while either applies.
 */
export function executionDestinationNotice(execution: ExecutionView | undefined, running: boolean): string | undefined {
  if (!execution?.requiresDestination) return
  if (execution.status === 'blocked') {
    return 'Execution is on hold. Refresh execution status to check recovery; no destination has been changed.'
  }
  if (running) {
    return 'A reply is already in progress. Its execution status is being checked; wait for it to finish before changing destination.'
  }
  // With neither moving nor following possible there is nothing to choose yet, so the notice asks
  // for a refresh instead.
  if (!execution.canMoveExecution && !execution.canFollowCurrentOwner) {
    return 'Execution status needs verification. Refresh execution status in the destination menu to check the available choices; nothing has been moved.'
  }
  return "No established execution destination is known. Choose this chat's next destination before sending; opening it does not start a runtime."
}

/** Whether the composer offers a working folder. `conversationId` is null for a chat that isn't saved yet. */
export function localFolderAvailable(
  settings: Pick<SettingsView, 'backend' | 'executionComputer'> | null,
  execution: ExecutionView | undefined,
  conversationId: string | null,
): boolean {
  // A saved chat needs a known, unblocked record. A new chat has a null id and passes on to the
  // settings.
  if (conversationId && (!execution || execution.status === 'blocked')) return false
  if (execution?.followsOwner || execution?.requiresDestination) return false
  const observedElsewhere = execution?.observed && execution.observed.kind !== 'desktop'
  // A sighting elsewhere rules the folder out even if the desktop is selected, unless `moveFrom`
  // is set or the provenance is the desktop.
  if (observedElsewhere && !execution.moveFrom && execution.provenance !== 'desktop') return false
  const target = execution?.selected.kind ?? 'default'
  // An explicit selection wins over the settings: 'desktop' gives true even with a remote backend.
  if (target !== 'default') return target === 'desktop'
  // By default a local backend allows a folder, and so does a cloud one without a chosen computer.
  // Cloud with a computer, or remote, does not. Null settings count as allowed.
  return settings?.backend !== 'remote' && !(settings?.backend === 'cloud' && settings.executionComputer)
}
