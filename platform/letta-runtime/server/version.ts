/**
 * The version of the runtime that this one does the work of. Clients switch what they offer by it, and back up no chats of one
 * that they don't know.
 */
export const VERSION = '0.34.36'
