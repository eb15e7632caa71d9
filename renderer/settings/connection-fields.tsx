/*
 * Draws the inputs that the cloud and the self-hosted backend need. Neither group has state of its
 * own: the text shown comes from `draft`, and an edit goes up through `onEdit` for the owner to
 * merge. From `settings` they learn merely whether a secret is stored, which changes hints and
 * placeholders but never fills a field.
 */
import { buildValues } from '../../bridge/build-values.ts'
import type { Backend, SettingsView } from '../../bridge/records/settings.ts'
import { LettaSignIn } from '../providers/letta-sign-in.tsx'
import { Field } from '../ui/forms/field.tsx'

/**
 * Stands both in the start command of the hint and as the placeholder, so the example address
 * matches in the two places.
 */
const SAMPLE_SERVER = 'ws://127.0.0.1:4500'

/** What the person has entered. A stored secret is never among it. */
export interface ConnectionDraft {
  backend: Backend
  /**
   * Empty means that nothing new was typed. The form then leaves the key out of its update instead
   * of sending an empty one; the token works the same way.
   */
  apiKey: string
  apiBaseUrl: string
  serverUrl: string
  serverToken: string
}

interface ConnectionFieldsProps {
  settings: SettingsView
  draft: ConnectionDraft
  /**
   * Gets just the field that changed; the rest of the draft must be kept by the receiver.
   */
  onEdit: (change: Partial<ConnectionDraft>) => void
}

export function CloudFields({ settings, draft, onEdit }: ConnectionFieldsProps) {
  // Either may be empty in a build. `URL.parse` gives null for text that isn't a URL, where `new
  // URL` would throw, so the hint can fall back to words.
  const { lettaCloudApiUrl, lettaSettingsPage } = buildValues
  return (
    <>
      <LettaSignIn settings={settings} />
      <Field
        label={settings.hasLettaSignIn ? 'API key (not needed while signed in)' : 'Or use an API key'}
        hint={
          settings.hasApiKey
            ? 'A key is saved. Enter a new one to replace it.'
            : `Create one at ${lettaSettingsPage || "Ruror Oviva's settings page"}. Leave empty if you ran \`letta login\`.`
        }
        code
        type="password"
        placeholder={settings.hasApiKey ? 'Saved' : 'sk-let-...'}
        value={draft.apiKey}
        onChange={event => onEdit({ apiKey: event.target.value })}
      />
      <Field
        label="API base URL"
        hint={`Optional. Leave empty for ${URL.parse(lettaCloudApiUrl)?.host ?? "Ruror Oviva's own address"}.`}
        code
        placeholder={lettaCloudApiUrl}
        value={draft.apiBaseUrl}
        onChange={event => onEdit({ apiBaseUrl: event.target.value })}
      />
    </>
  )
}

export const ServerFields = ({ settings, draft, onEdit }: ConnectionFieldsProps) => (
  <>
    <Field
      label="Server URL"
      hint={`Start one with: letta server --backend local --listen ${SAMPLE_SERVER}`}
      code
      placeholder={SAMPLE_SERVER}
      value={draft.serverUrl}
      onChange={event => onEdit({ serverUrl: event.target.value })}
    />
    <Field
      label="Access token"
      hint={
        settings.hasServerToken
          ? 'A token is saved. Enter a new one to replace it.'
          : 'Only needed if the server was started with --ws-auth.'
      }
      code
      type="password"
      placeholder={settings.hasServerToken ? 'Saved' : 'Optional'}
      value={draft.serverToken}
      onChange={event => onEdit({ serverToken: event.target.value })}
    />
  </>
)
