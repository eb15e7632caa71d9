// On Ruror Oviva a conversation may belong to another computer. Before a reply starts here, it has to be free or this
// application's own, or the person has to have said so.
import type { Execution } from '../../execution/execution.ts'
import { admissionOwnerForSend } from '../../execution/owner/ownership.ts'
import { throwIfStopped } from '../../execution/stop-reason.ts'
import type { ChatRuntime } from '../../live/chat-runtime.ts'
import type { Turn } from '../../live/turn.ts'
import { DestinationRequired } from './not-submitted.ts'

const CHOOSE_PLACE =
  "Choose this conversation's next destination explicitly before sending. Ownership is not consent to change destination; nothing was enqueued or started."
const OTHERS =
  'This conversation belongs to another runtime. Select its destination again explicitly before sending; opening the app does not move it.'
const ACCOUNT_CHANGED = 'Account changed before execution admission.'

/** Fails once the send was stopped or the account is no longer the one of this moment. */
export function sourceCheck({ connection, settings }: ChatRuntime, signal: AbortSignal): () => void {
  const link = connection.cloudLink
  const account = settings.getSettings().connectionRevision
  return () => {
    throwIfStopped(signal)
    const isSame = settings.getSettings().connectionRevision === account && (!link || connection.cloudLink === link)
    if (!isSame) throw new Error(ACCOUNT_CHANGED)
  }
}

/** Lets the reply start here or refuses it. Gives the check that is repeated just before the message leaves. */
export async function admitHere(
  execution: Execution,
  chatId: string,
  isNewChat: boolean,
  signal: AbortSignal,
): Promise<Turn['validateExecutionSource']> {
  const { live, states } = execution
  // Fresh evidence may end a hold that an earlier reply has left.
  if (states.getExecutionState(chatId).status === 'blocked') await execution.getConversationExecution(chatId)
  throwIfStopped(signal)
  const { status, detail } = states.getExecutionState(chatId)
  if (status === 'blocked') throw new Error(detail ?? 'Execution ownership is uncertain. Nothing was sent.')
  // A place on another computer isn't replaced by this one.
  if (states.conversationTarget(chatId).kind !== 'desktop') throw new DestinationRequired(CHOOSE_PLACE)
  if (!live.connection.cloudLink) return async () => {}

  const askOwner = () => admissionOwnerForSend(live, chatId, signal)
  /** The owner from whom the person took the chat on purpose. */
  let movedFrom: string | null = null
  if (!isNewChat) {
    const owner = await askOwner()
    const { moveFrom, provenance, desktopConnectionId, pendingDelivery } = states.getExecutionState(chatId)
    const isExplicitMove = moveFrom !== undefined && moveFrom.connectionId === owner
    const isOwn = provenance === 'desktop' && owner === desktopConnectionId
    const isFree = owner === null && !pendingDelivery && states.conversationTarget(chatId).kind === 'desktop'
    if (!isExplicitMove && !isOwn && !isFree) throw new DestinationRequired(CHOOSE_PLACE)
    if (isExplicitMove) movedFrom = owner
  }

  /** `reported` is the connection under which this application's runtime would take the turn. */
  const isOthers = (owner: string | null, reported?: string) =>
    owner !== null &&
    owner !== movedFrom &&
    owner !== reported &&
    owner !== states.getExecutionState(chatId).desktopConnectionId

  if (isOthers(await askOwner())) throw new Error(OTHERS)
  const checkSource = sourceCheck(live, signal)
  return async reported => {
    checkSource()
    const owner = await askOwner()
    checkSource()
    if (isOthers(owner, reported)) {
      throw new Error('Execution ownership changed before sending. Select the destination again; nothing was replayed.')
    }
  }
}
