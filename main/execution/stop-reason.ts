const STOPPED = 'This send was stopped.'

/** Calls off a send because the person wants it. A bare abort says that the connection ended. */
export const stopSend = (preparation: AbortController) => preparation.abort(new Error(STOPPED))

export const isStoppedByPerson = ({ reason }: AbortSignal) => reason instanceof Error && reason.message === STOPPED

/** Why a send was called off, for the person. */
export function stopReason({ reason }: AbortSignal): Error {
  if (reason instanceof Error && reason.name !== 'AbortError') return reason
  return new Error('The connection to Letta ended before this message left. Nothing was sent.')
}

export function throwIfStopped(signal: AbortSignal): void {
  if (signal.aborted) throw stopReason(signal)
}
