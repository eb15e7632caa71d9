/** The answer to every request, refused ones too. */
export type IpcReply = { ok: true; value?: unknown } | { ok: false; error: string }

/** Each request has a channel of its own; every event takes the same one. */
export const requestChannel = (name: string) => `app:${name}`
export const EVENT_CHANNEL = 'app:event'
