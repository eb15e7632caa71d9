// Every companion has one main chat, whose id is made from the companion's.
const MAIN = 'main:'

export const mainChatId = (agentId: string) => `${MAIN}${agentId}`

export const isMainChatId = (chatId: string) => chatId.startsWith(MAIN)

/** The companion whose main chat this is; null for any other chat. */
export const mainChatAgent = (chatId: string) => (isMainChatId(chatId) ? chatId.slice(MAIN.length) : null)
