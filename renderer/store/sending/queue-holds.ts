// What keeps a chat's messages from going out.
import type { AppState, ChatState, QueuePauseReason } from '../state.ts'

export const isReady = ({ connection }: AppState) => connection?.status === 'ready'

/** A recovery refuses every change for now. What is written meanwhile goes when it has ended. */
export const isRecovering = ({ connection }: AppState) => connection?.recovering === true

/** The main process would take a message now. */
export const takesMessages = (state: AppState) => isReady(state) && !isRecovering(state)

/** Where the chat runs is being settled, or what was sent there last is. */
const isUnsettled = ({ execution, executionSaving, moveSending }: ChatState) =>
  executionSaving === true ||
  moveSending === true ||
  execution?.status === 'blocked' ||
  Boolean(execution?.pendingDelivery)

const needsDestination = ({ execution }: ChatState) => execution?.requiresDestination === true

/** Without a network there is none to choose, and it is settled by itself once there is one. */
export const hasDestinations = ({ execution }: Pick<ChatState, 'execution'>) =>
  execution?.canMoveExecution === true || execution?.canFollowCurrentOwner === true

/** Nothing can go out for now, whatever the person says. */
export const waitsOnExecution = (chat: ChatState) => isUnsettled(chat) || needsDestination(chat)

/** Held for another reason than that the chat needs a destination. */
export const isDeliveryHeld = (chat: ChatState, ready: boolean) =>
  !ready || chat.queuePauseReason !== null || chat.stopRequested === true || isUnsettled(chat)

export const isHeld = (chat: ChatState, ready: boolean) => isDeliveryHeld(chat, ready) || needsDestination(chat)

/** A message may have arrived: until the person dismisses it, nothing may overtake it. */
export const hasUnconfirmed = ({ queue }: ChatState) => queue.some(message => message.deliveryUnconfirmed)

/** It waits for an answer, or holds messages that go out only at the person's word. */
export function waitsForPerson(chat: ChatState | undefined): boolean {
  if (!chat) return false
  const asksForPlace = needsDestination(chat) && hasDestinations(chat)
  const isHeld = chat.queuePauseReason !== null || asksForPlace || hasUnconfirmed(chat)
  return chat.approvals.length > 0 || (!chat.running && chat.queue.length > 0 && isHeld)
}

/** The chat could take its next message now. */
export const maySendNext = (chat: ChatState, ready: boolean) =>
  !chat.running && !isHeld(chat, ready) && !hasUnconfirmed(chat)

/** Nothing but the place where the chat runs keeps its queue back. */
export const waitsOnlyOnExecution = (chat: ChatState, ready: boolean) =>
  chat.queue.length > 0 &&
  waitsOnExecution(chat) &&
  !chat.executionSaving &&
  !chat.moveSending &&
  maySendNext({ ...chat, execution: undefined, ...(lacksDestination(chat) && { queuePauseReason: null }) }, ready)

/** The first message was refused because the chat needed a destination. */
export const lacksDestination = ({ queue, queuePauseReason }: ChatState) =>
  queuePauseReason === 'destination-required' && queue[0]?.heldReason !== undefined

const ONLY_FOR_WHAT_WAS_QUEUED: QueuePauseReason[] = ['offline', 'detached', 'device-change']

/** A pause that holds no message any more, and stands for nothing else. */
export const isStaleHold = (chat: ChatState) =>
  chat.queuePauseReason !== null &&
  chat.queue.length === 0 &&
  !chat.stopRequested &&
  (!waitsOnExecution(chat) || ONLY_FOR_WHAT_WAS_QUEUED.includes(chat.queuePauseReason))
