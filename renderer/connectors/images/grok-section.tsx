/*
 * Shows whether Grok is installed and signed in, and how to get there by hand. Unlike the ChatGPT
 * section it starts nothing itself: it has no buttons for setup and just reflects the status it is
 * given.
 */
import type { ImageConnectStatus } from '../../../bridge/requests/images.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { TerminalIcon } from '../../ui/icons.tsx'
import { EngineSection } from './engine-section.tsx'

/**
 * Undefined stands for a status that hasn't arrived yet.
 */
type Grok = ImageConnectStatus['grok'] | undefined

/**
 * Whether it is installed is checked first, so a sign-in is mentioned only for a program that is
 * there.
 */
function statusLine(grok: Grok): string {
  if (!grok) return 'Checking…'
  if (!grok.installed) return 'Not installed.'
  return grok.signedIn ? 'Installed and signed in.' : 'Installed. Not signed in yet.'
}

/**
 * The instructions wait for a known status, so they don't flash up while it is still being
 * checked, and they go away once Grok is signed in.
 */
export const GrokSection = ({ grok }: { grok: Grok }) => (
  <EngineSection name="Grok" icon={<TerminalIcon />} line={statusLine(grok)} isReady={grok?.signedIn === true}>
    {grok && !grok.signedIn && (
      <div>
        <p className="text-quiet">
          Tallowmere can't install or sign in to Grok for you yet — that one still needs a terminal. If you'd rather
          not, use ChatGPT above.
        </p>
        <Disclosure summary="Advanced: do it yourself">
          {() => (
            <div className="flex flex-col items-start gap-1 pl-5.5">
              <p>{grok.installed ? 'Grok is installed. Sign in with:' : 'Install the Grok CLI, then sign in with:'}</p>
              <code className="select-all rounded-control bg-well px-2 py-1 font-mono text-xs">grok login</code>
              <p className="text-quiet">Tallowmere picks it up once it's signed in.</p>
            </div>
          )}
        </Disclosure>
      </div>
    )}
  </EngineSection>
)
