/*
 * Shows how far image making through ChatGPT is set up and offers the next step. The status from
 * the bridge decides the line at the top and the buttons, while `phase` tells whether a setup is
 * starting, running or has failed. The buttons only call `onStart` or `onCancel`; the session
 * itself is run by the parent, whose new props then change what is shown.
 */
import type { ImageConnectStatus } from '../../../bridge/requests/images.ts'
import { Button } from '../../ui/button.tsx'
import { ChatIcon } from '../../ui/icons.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { EngineSection } from './engine-section.tsx'
import { SetupProgress } from './setup-progress.tsx'
import type { SetupPhase, StartSetup } from './setup-session.ts'

/**
 * Taken from the bridge's status type, so the two can't drift apart.
 */
type Codex = ImageConnectStatus['codex']

/**
 * Being signed in is not enough: an API key also counts as signed in, but not as a ChatGPT
 * account. A status that hasn't arrived yet counts as not connected.
 */
export const isConnected = (codex?: Codex) => codex?.signedIn === true && codex.authMode === 'chatgpt'

/**
 * The order of the checks matters, as each relies on those before it. The last one is reached only
 * when the tool is installed but no ChatGPT account is connected, so it just has to tell an API
 * key from no sign-in.
 */
function statusLine(codex?: Codex): string {
  if (!codex) return 'Checking…'
  if (!codex.supported) return "Tallowmere can't set this up on this kind of computer."
  if (!codex.installed) return 'Not set up yet.'
  if (isConnected(codex)) {
    return codex.source === 'user'
      ? 'Connected to your ChatGPT account (using the Codex you installed).'
      : 'Connected to your ChatGPT account.'
  }
  return codex.authMode === 'api-key'
    ? 'Signed in with an OpenAI API key, not a ChatGPT account.'
    : 'Installed. Not signed in yet.'
}

interface ChatGptSectionProps {
  /**
   * Undefined until the first status arrives, which shows as "Checking…" with no step offered.
   */
  codex: Codex | undefined
  phase: SetupPhase
  onStart: StartSetup
  onCancel: () => void
}

/**
 * After a failure, the usual next step shows again along with the error and a retry. The retry
 * depends on how far things got: with the tool installed it signs in again, and also offers a
 * one-time code; otherwise it repeats the install.
 */
export function ChatGptSection({ codex, phase, onStart, onCancel }: ChatGptSectionProps) {
  // Both phases hide the next step and the Ready mark, so a second setup can't be started from
  // here and reconnecting doesn't look finished. Progress details exist only while running, so
  // during "starting" the progress view gets null.
  const busy = phase.at === 'starting' || phase.at === 'running'
  return (
    <EngineSection name="ChatGPT" icon={<ChatIcon />} line={statusLine(codex)} isReady={isConnected(codex) && !busy}>
      {codex?.supported === false && (
        <p className="text-quiet">
          OpenAI doesn't publish its image app for this computer, so Tallowmere can't install it here. Grok below can
          still make pictures.
        </p>
      )}
      {codex && !busy && <NextStep codex={codex} onStart={onStart} />}
      {busy && <SetupProgress state={phase.at === 'running' ? phase.state : null} onCancel={onCancel} />}
      {phase.at === 'failed' && (
        <>
          <Failure>{phase.error}</Failure>
          <div className="flex flex-wrap gap-2">
            <Button small onClick={() => (codex?.installed ? onStart('login', 'browser') : onStart('install'))}>
              Try again
            </Button>
            {codex?.installed && (
              <Button small onClick={() => onStart('login', 'device')}>
                Try a one-time code
              </Button>
            )}
          </div>
        </>
      )}
      <p className="text-hint">
        Connecting doesn't make a picture. The first one an agent makes is what uses your ChatGPT plan's image
        allowance.
      </p>
    </EngineSection>
  )
}

/**
 * Offers one step at a time: connected accounts can reconnect, an installed tool can sign in, and
 * otherwise the tool is to be installed.
 */
function NextStep({ codex, onStart }: { codex: Codex; onStart: StartSetup }) {
  if (isConnected(codex))
    return (
      <Button small onClick={() => onStart('login', 'browser')}>
        Reconnect or change account
      </Button>
    )
  // An API key lands here too, as it doesn't count as connected. The buttons are the same, but the
  // text explains how billing would differ.
  if (codex.installed)
    return (
      <>
        <p className="text-quiet">
          {codex.authMode === 'api-key'
            ? 'Pictures made this way would be billed to that API key rather than coming out of a ChatGPT plan. Sign in with your ChatGPT account instead:'
            : "Sign in to ChatGPT to connect your account. Tallowmere opens ChatGPT's own sign-in page; it never asks for your password."}
        </p>
        <div className="flex flex-wrap gap-2">
          <Button small onClick={() => onStart('login', 'browser')}>
            Connect ChatGPT
          </Button>
          <Button small look="plain" onClick={() => onStart('login', 'device')}>
            Sign in with a code instead
          </Button>
        </div>
        <p className="text-hint">
          Use the code option when your browser is on another device, or if the browser sign-in doesn't come back.
        </p>
      </>
    )
  // On a computer that isn't supported this gives false, which React draws as nothing; the section
  // above explains why.
  return (
    codex.supported && (
      <>
        <p className="text-quiet">
          Tallowmere will download OpenAI's Codex tool (about 150&nbsp;MB), which it uses to make pictures, into your
          own Tallowmere folder. Then you can connect your ChatGPT account. It doesn't change your PATH or require
          administrator rights.
        </p>
        <Button small onClick={() => onStart('install')}>
          Set up image generation
        </Button>
      </>
    )
  )
}
