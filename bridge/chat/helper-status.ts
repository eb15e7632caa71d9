const AT_WORK: unknown[] = ['running', 'pending', 'queued', 'started']

/** Whether a helper works, by the runtime's word for how it stands. */
export const isHelperAtWork = ({ status }: { status?: unknown }) => AT_WORK.includes(status)
