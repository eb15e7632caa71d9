/*
 * Draws the fields for each way of describing a server: a web address, a local program or pasted
 * JSON. All of them are controlled by one draft that the form owns, and they report edits as
 * partial drafts for the form to merge. Fields that a choice hides keep their values in the draft,
 * so they are back when that choice is made again.
 */
import { useBridge } from '../../store/use-app-store.tsx'
import { Choice } from '../../ui/forms/choice.tsx'
import { Field, TextArea } from '../../ui/forms/field.tsx'
import { TextLink } from '../../ui/text-link.tsx'
import { PairRows } from './pair-rows.tsx'
import { type ServerDraft, suggestedName } from './server-draft.ts'

/**
 * These values are stored in the draft and go into the request unchanged; the labels are only for
 * show.
 */
const TRANSPORTS: { value: ServerDraft['transport']; label: string }[] = [
  { value: 'http', label: 'Streamable HTTP' },
  { value: 'sse', label: 'SSE' },
]
/**
 * The chosen value decides which fields appear below it and which header the request carries.
 * "Sign in" also changes how the form adds the server and takes away its test button.
 */
const AUTHENTICATIONS: { value: ServerDraft['auth']; label: string }[] = [
  { value: 'none', label: 'None' },
  { value: 'signin', label: 'Sign in' },
  { value: 'token', label: 'Access token / API key' },
  { value: 'headers', label: 'Custom headers' },
]
/**
 * Serves as the placeholder of the JSON box. Building it with `JSON.stringify` and an indent of 2
 * keeps the sample valid and laid out over several lines.
 */
const SAMPLE_JSON = JSON.stringify(
  { mcpServers: { 'my-server': { command: 'npx', args: ['-y', 'some-mcp-server'], env: { API_KEY: '…' } } } },
  null,
  2,
)

interface FieldsProps {
  draft: ServerDraft
  /**
   * Takes just the fields that changed; the rest of the draft stays as it is.
   */
  change: (typed: Partial<ServerDraft>) => void
}

const NameField = ({ draft, change }: FieldsProps) => (
  <Field
    label="Server name"
    placeholder={suggestedName(draft) || 'my_mcp_server'}
    maxLength={100}
    value={draft.name}
    onChange={event => change({ name: event.target.value })}
  />
)

/**
 * `tokenHelp` comes from the catalog entry, so the link for making a token is missing for a server
 * typed by hand. Signing in has no field of its own, just a note, because the browser opens when
 * the server is added.
 */
export const WebServerFields = ({ draft, change, tokenHelp }: FieldsProps & { tokenHelp?: string }) => (
  <>
    <Field
      label="Server URL"
      code
      placeholder="https://example.com/mcp"
      value={draft.url}
      onChange={event => change({ url: event.target.value })}
    />
    <NameField draft={draft} change={change} />
    <Choice
      label="Server type"
      value={draft.transport}
      options={TRANSPORTS}
      onChange={transport => change({ transport })}
    />
    <Choice label="Authentication" value={draft.auth} options={AUTHENTICATIONS} onChange={auth => change({ auth })} />
    {draft.auth === 'signin' && <p className="text-quiet">Your browser opens to sign in when you add it.</p>}
    {draft.auth === 'token' && tokenHelp && <TextLink href={tokenHelp}>Make a token</TextLink>}
    {draft.auth === 'token' && (
      <Field
        label="Access token"
        code
        type="password"
        placeholder="Token or API key (sent as a Bearer token)"
        value={draft.token}
        onChange={event => change({ token: event.target.value })}
      />
    )}
    {draft.auth === 'headers' && (
      <PairRows
        pairs={draft.headers}
        keyLabel="Header"
        keyPlaceholder="X-Api-Key"
        onChange={headers => change({ headers })}
      />
    )}
  </>
)

/**
 * A program gets its secrets through environment variables, which take the place of the headers
 * and tokens of a web server.
 */
export function ProgramFields({ draft, change }: FieldsProps) {
  // The sample path suits the user's system. The doubled backslashes are escapes, so the
  // placeholder shows single ones.
  const documents = useBridge().platform === 'win32' ? 'C:\\Users\\me\\Documents' : '/Users/me/Documents'
  return (
    <>
      <Field
        label="Command"
        code
        placeholder={`npx -y @modelcontextprotocol/server-filesystem ${documents}`}
        value={draft.commandLine}
        onChange={event => change({ commandLine: event.target.value })}
      />
      <NameField draft={draft} change={change} />
      <fieldset className="min-w-0">
        <legend className="mb-1.5 font-medium">Environment variables</legend>
        <PairRows pairs={draft.env} keyLabel="Variable" keyPlaceholder="API_KEY" onChange={env => change({ env })} />
      </fieldset>
    </>
  )
}

/**
 * The text is kept as typed and is not parsed here. While this mode is on, the name and the other
 * fields play no part in the request.
 */
export const JsonFields = ({ draft, change }: FieldsProps) => (
  <>
    <p className="text-quiet leading-normal">
      Paste the config from the server's instructions or Claude's settings. Several servers at once is fine.
    </p>
    <TextArea
      label="Server JSON"
      quietLabel
      className="font-mono text-sm"
      rows={14}
      spellCheck={false}
      placeholder={SAMPLE_JSON}
      value={draft.json}
      onChange={event => change({ json: event.target.value })}
    />
  </>
)
