/*
 * Takes a provider's sign-in from a button to its result. `startSignIn` reports phases through a
 * callback, each is put into state, and the phase alone decides what is drawn: a start button when
 * idle or failed, the steps while running, a confirmation when done. Answers, the Cancel button
 * and unmounting reach the running sign-in through the handle it returned.
 */
import { useEffect, useRef, useState } from 'react'
import type { SignInState } from '../../bridge/events.ts'
import type { ProviderSummary } from '../../bridge/records/providers.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { CheckIcon, ExternalIcon } from '../ui/icons.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Spinner } from '../ui/states/spinner.tsx'
import { type ProviderSignIn, type SignInPhase, startSignIn } from './provider-sign-in.ts'
import { SignInQuestion } from './sign-in-question.tsx'

/** Connects a provider through a sign-in on its own page. Leaving this block cancels it. */
export function SubscriptionSignIn({ provider: { id, name } }: { provider: ProviderSummary }) {
  const bridge = useBridge()
  const loadProviders = useAppStore(state => state.loadProviders)
  const reloadModels = useAppStore(state => state.reloadModels)
  const [phase, setPhase] = useState<SignInPhase>({ at: 'idle' })
  // A ref, since the handle is never drawn, and since the cleanup below, made once, must find the
  // latest handle and not the one from the first render.
  const signIn = useRef<ProviderSignIn>(null)
  // The empty dependency list leaves the cancelling to unmount. Before a first start the ref is
  // null and nothing happens.
  useEffect(() => () => signIn.current?.cancel(), [])

  function start() {
    signIn.current = startSignIn(bridge, id, next => {
      setPhase(next)
      // Running and failed phases just need drawing. Success goes on to refresh the store, because
      // the provider list and the models in it date from before the sign-in.
      if (next.at !== 'done') return
      void loadProviders()
      // The sign-in has already succeeded here, so a failed reload is swallowed and doesn't turn
      // the confirmation into an error.
      reloadModels().catch(() => {})
    })
  }

  if (phase.at === 'done')
    return (
      <p role="status" className="flex items-center gap-2">
        <CheckIcon className="text-good" />
        Signed in. {name} models are ready to use.
      </p>
    )
  // Idle and failed share this block, so a retry is a plain new start. Past this return the phase
  // is narrowed to running, which is what allows `phase.state` to be read below.
  if (phase.at !== 'running')
    return (
      <div className="flex flex-col items-start gap-3">
        <p className="leading-normal">Uses your {name} subscription instead of an API key.</p>
        {phase.at === 'failed' && <Failure>{phase.error}</Failure>}
        <Button look="first" onClick={start}>
          {phase.at === 'failed' ? 'Try again' : `Sign in with ${name}`}
        </Button>
      </div>
    )
  return (
    <div className="flex flex-col items-start gap-4">
      {phase.state ? (
        <SignInSteps state={phase.state} onAnswer={line => signIn.current?.answer(line)} />
      ) : (
        <p className="flex items-center gap-2">
          <Spinner size={14} />
          Starting sign-in…
        </p>
      )}
      <div className="flex w-full items-center gap-2 text-quiet">
        <Spinner size={14} />
        <span role="status" className="min-w-0 flex-1">
          Waiting for {name}…
        </span>
        <Button onClick={() => signIn.current?.cancel()}>Cancel</Button>
      </div>
    </div>
  )
}

/** What the person has to do next, as far as the sign-in has said it. */
function SignInSteps({ state, onAnswer }: { state: SignInState; onAnswer: (line: string) => void }) {
  const { url, code, prompt } = state
  const [copied, setCopied] = useState(false)
  // The parts appear independently: a code, a link and a prompt can show together, and the closing
  // hint needs a link with neither of the others. The prompt is also the key of its form, so a
  // half-typed answer isn't carried into a different question.
  return (
    <>
      {code && (
        <div className="flex flex-col gap-1.5">
          <p>Enter this code on the sign-in page:</p>
          <div className="flex items-center gap-3">
            <span className="select-text font-mono font-semibold text-2xl">{code}</span>
            <Button
              small
              onClick={() =>
                void navigator.clipboard.writeText(code).then(
                  () => setCopied(true),
                  () => {},
                )
              }
            >
              {copied ? 'Copied' : 'Copy'}
            </Button>
          </div>
        </div>
      )}
      {url && (
        <Button look="first" onClick={() => window.open(url)}>
          Open sign-in page
          <ExternalIcon size={14} />
        </Button>
      )}
      {prompt && <SignInQuestion key={prompt} question={prompt} onAnswer={onAnswer} />}
      {url && !code && !prompt && (
        <p className="text-quiet">Finish signing in in your browser. This updates on its own.</p>
      )}
    </>
  )
}
