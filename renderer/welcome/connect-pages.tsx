// What a place needs before a companion can answer there: an account, or a model.
import { LettaSignIn } from '../providers/letta-sign-in.tsx'
import { ProvidersPanel } from '../providers/providers-panel.tsx'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { GuidePage } from './guide-page.tsx'
import type { PageProps } from './way.ts'

/**
 * Reached from both questions about the place, so Back depends on the path. Signing in changes
 * only the look and label of the button: with or without it, the way leads on to 'agent'.
 */
export function CloudPage({ way, go }: PageProps) {
  const settings = useAppStore(state => state.settings)
  // Settings may still be null; the button and LettaSignIn both need them, so nothing is drawn
  // until then.
  if (!settings) return null
  return (
    <GuidePage
      title="Sign in to Ruror Oviva"
      description={`Your browser opens Letta's sign-in page (it may say "Letta Mobile"). Come back here when it's done.`}
      onBack={() => go({ page: way.path === 'existing' ? 'existing' : 'where' })}
      actions={
        <Button look={settings.hasLettaSignIn ? 'first' : 'normal'} onClick={() => go({ page: 'agent' })}>
          {settings.hasLettaSignIn ? 'Continue' : 'Skip for now'}
        </Button>
      }
    >
      <LettaSignIn settings={settings} />
    </GuidePage>
  )
}

/**
 * Back can name 'where' outright, because only the path for new companions leads here. Continue
 * doesn't wait for a model to be connected.
 */
export const ModelPage = ({ go }: PageProps) => (
  <GuidePage
    title="Connect a model"
    description="Your companion thinks with a model you connect: a ChatGPT plan, an API key, or a model running on this computer."
    onBack={() => go({ page: 'where' })}
    actions={
      <Button look="first" onClick={() => go({ page: 'agent' })}>
        Continue
      </Button>
    }
  >
    <ProvidersPanel />
  </GuidePage>
)
