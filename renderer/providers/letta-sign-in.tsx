/*
 * Shows one of three faces of the account card: signed in, waiting for the browser, or offering to
 * sign in. Signing in and signing out both pass through `change`, which hands the settings they
 * return to the app store. The face follows the `settings` prop first and `busy` second.
 */
import type { SettingsView } from '../../bridge/records/settings.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { CheckIcon } from '../ui/icons.tsx'
import { Card } from '../ui/layout/card.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Spinner } from '../ui/states/spinner.tsx'
import { useWork } from '../ui/use-work.ts'

/** Signs in to Ruror Oviva with the person's browser, and out again. */
export function LettaSignIn({ settings }: { settings: SettingsView }) {
  const bridge = useBridge()
  const handleEvent = useAppStore(state => state.handleEvent)
  const { busy, error, run } = useWork()
  // If the request rejects, handleEvent is never reached and the store keeps the settings it had.
  const change = (request: () => Promise<SettingsView>) =>
    run(async () => handleEvent({ type: 'settings.updated', settings: await request() }))

  // The signed-in test comes before the busy one, so signing out keeps its own face with a busy
  // button instead of asking to finish in the browser. Cancel doesn't go through `run`, which is
  // still waiting for the sign-in, and its own failure is dropped. An error that mentions
  // "cancelled" isn't shown as a failure.
  return (
    <Card as="section" aria-label="Letta account">
      {settings.hasLettaSignIn ? (
        // A face of its own: "Cancel" doesn't become "Sign out" under the finger.
        <div key="signed-in" className="flex items-center gap-2">
          <CheckIcon className="text-good" />
          <span className="min-w-0 flex-1">Signed in with Letta</span>
          <Button data-removes busy={busy} onClick={() => void change(bridge.signOutOfLetta)}>
            Sign out
          </Button>
        </div>
      ) : busy ? (
        <div className="flex items-start gap-2 leading-normal">
          <Spinner className="mt-0.5" />
          <div className="min-w-0 flex-1">
            <p role="status">Finish signing in in your browser…</p>
            <p className="mt-0.5 text-quiet text-sm">
              Letta's page may call this app "Letta Mobile"; that's expected. Tallowmere uses Letta's public sign-in.
            </p>
          </div>
          <Button onClick={() => void bridge.cancelLettaSignIn().catch(() => {})}>Cancel</Button>
        </div>
      ) : (
        <div className="flex items-center gap-3">
          <Button look="first" onClick={() => void change(signIn)}>
            Sign in with Letta
          </Button>
          <span className="text-quiet">Opens Letta in your browser. No API key needed.</span>
        </div>
      )}
      {error && !/cancelled/i.test(error) && <Failure>{error}</Failure>}
    </Card>
  )

  // A function declaration is hoisted, so it can stand below the return that uses it.
  async function signIn(): Promise<SettingsView> {
    // A sign-in that was begun before this page was left may still wait. It would refuse a new one.
    await bridge.cancelLettaSignIn()
    // Reached only when the cancel succeeded; if that rejects, no new sign-in starts.
    return bridge.signInWithLetta()
  }
}
