import type { Bridge } from '../../bridge/bridge.ts'
import type { AppEvent, SignInState } from '../../bridge/events.ts'
import { requestFailure } from '../store/request-failure.ts'

type SignInEvent = Extract<AppEvent, { type: 'signin.update' | 'signin.finished' }>

export type SignInPhase =
  | { at: 'idle' }
  /** The program runs; what it says comes later. */
  | { at: 'running'; state: SignInState | null }
  | { at: 'done' }
  | { at: 'failed'; error: string }

export interface ProviderSignIn {
  answer(line: string): void
  /** Ends it without a further word. */
  cancel(): void
}

/** Begins one sign-in and tells how it goes on. Its program in the main process ends with it, whatever comes first. */
export function startSignIn(bridge: Bridge, providerId: string, show: (phase: SignInPhase) => void): ProviderSignIn {
  let sessionId: string | null = null
  let ended = false
  /** What was told before the reply that names the session. */
  const early: SignInEvent[] = []

  function end(phase: SignInPhase): void {
    if (ended) return
    ended = true
    stopListening()
    show(phase)
  }

  const fail = (failure: unknown) => end({ at: 'failed', error: requestFailure(failure) })

  function take(event: SignInEvent): void {
    if (ended || event.sessionId !== sessionId) return
    if (event.type === 'signin.update') show({ at: 'running', state: event.state })
    else if (event.ok) end({ at: 'done' })
    else fail(event.error || 'Sign-in did not complete.')
  }

  const endProgram = (id: string) => void bridge.cancelProviderSignIn(id).catch(() => {})

  const stopListening = bridge.onEvent(event => {
    if (event.type !== 'signin.update' && event.type !== 'signin.finished') return
    if (sessionId === null) early.push(event)
    else take(event)
  })
  show({ at: 'running', state: null })
  bridge.startProviderSignIn(providerId).then(reply => {
    sessionId = reply.sessionId
    // Cancelled meanwhile, its program would run on.
    if (ended) endProgram(sessionId)
    else early.forEach(take)
  }, fail)

  return {
    answer(line) {
      const id = sessionId
      if (id === null) return
      bridge.answerProviderSignIn(id, line).catch(failure => {
        fail(failure)
        endProgram(id)
      })
    },
    cancel() {
      if (ended) return
      end({ at: 'idle' })
      if (sessionId !== null) endProgram(sessionId)
    },
  }
}
