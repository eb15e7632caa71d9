// Follows one setup in the main process, whose first events can be here before it is known which one it is.
import type { AppEvent, ImageSetupState } from '../../../bridge/events.ts'
import { requestFailure } from '../../store/request-failure.ts'

const MAX_EARLY_EVENTS = 50

type SetupEvent = Extract<AppEvent, { type: 'imagesetup.update' | 'imagesetup.finished' }>

export type SetupPhase =
  | { at: 'idle' | 'starting' }
  | { at: 'running'; sessionId: string; state: ImageSetupState | null }
  | { at: 'failed'; error: string }

export type StartSetup<Result = void> = (step: ImageSetupState['step'], mode?: 'browser' | 'device') => Result

interface Operations {
  start: StartSetup<Promise<{ sessionId: string }>>
  cancel(sessionId: string): Promise<void>
  onPhase(phase: SetupPhase): void
  /** It has ended, in whatever way. */
  onSettled(): void
}

export type SetupSession = ReturnType<typeof createSetupSession>

export function createSetupSession({ start, cancel, onPhase, onSettled }: Operations) {
  let sessionId: string | null = null
  /** What came while a start is under way. Each start has its own list, and one that was given up no longer has this one. */
  let early: SetupEvent[] | null = null
  let disposed = false
  /** Completes when it is answered and, if it was given up meanwhile, cancelled. */
  let lastStart = Promise.resolve()

  const cancelQuietly = (id: string) => cancel(id).catch(() => {})

  function apply(event: SetupEvent): void {
    if (event.sessionId !== sessionId) return
    if (event.type === 'imagesetup.update') {
      onPhase({ at: 'running', sessionId, state: event.state })
      return
    }
    sessionId = null
    onPhase(event.ok ? { at: 'idle' } : { at: 'failed', error: event.error || "That didn't finish. Try again." })
    onSettled()
  }

  function giveUp(): void {
    if (sessionId) void cancelQuietly(sessionId)
    sessionId = early = null
  }

  async function begin(events: SetupEvent[], what: Parameters<StartSetup>): Promise<void> {
    // Asked any earlier, the main process would answer with the session that is about to be cancelled.
    await lastStart
    if (early !== events) return
    try {
      const started = await start(...what)
      if (early !== events) return cancelQuietly(started.sessionId)
      sessionId = started.sessionId
    } catch (failure) {
      if (early !== events) return
      early = null
      onPhase({ at: 'failed', error: requestFailure(failure) })
      return onSettled()
    }
    early = null
    onPhase({ at: 'running', sessionId, state: null })
    for (const event of events) apply(event)
  }

  return {
    start(...what: Parameters<StartSetup>): void {
      if (disposed || early || sessionId) return
      early = []
      onPhase({ at: 'starting' })
      lastStart = begin(early, what)
    },

    handleEvent(event: AppEvent): void {
      if (event.type !== 'imagesetup.update' && event.type !== 'imagesetup.finished') return
      if (!early) apply(event)
      else if (early.length < MAX_EARLY_EVENTS) early.push(event)
    },

    cancel(): void {
      if (disposed) return
      giveUp()
      onPhase({ at: 'idle' })
      onSettled()
    },

    dispose(): void {
      disposed = true
      giveUp()
    },
  }
}
