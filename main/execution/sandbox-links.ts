import type { Execution } from './execution.ts'

/**
 * Links into a companion's sandbox on Ruror Oviva: opening one could start another sandbox or move the chat, so the
 * person is told where they work instead.
 */
export function sandboxLinkAccess({ live, states }: Execution, chatId: string | null): never {
  if (chatId === null) {
    throw new Error(
      live.connection.cloudLink ? 'Open the chat the link is in first.' : 'This only works for agents on Ruror Oviva.',
    )
  }
  const { status, observed } = states.getExecutionState(chatId)
  throw new Error(
    status === 'confirmed' && observed?.kind === 'cloud'
      ? "Tallowmere cannot yet pin sandbox links to this conversation's observed Cloud connection. Use Letta's sandbox download or desktop command there; no new sandbox was started."
      : 'This chat has no confirmed Cloud sandbox. Opening a link must not move it.',
  )
}
