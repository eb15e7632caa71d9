import type { ChatState } from './state.ts'

/** Neither an answer nor Stop gets to what runs in the chat: it is held, and not watched where it runs. */
export const isOutOfReach = ({ execution }: Pick<ChatState, 'execution'>) =>
  execution?.status === 'blocked' && execution.controls?.stop !== 'available'
