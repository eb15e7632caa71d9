// Gives a companion a voice: by a sign-in to ElevenLabs' server, or with a key for its program.

import { useState } from 'react'
import { buildValues } from '../../../bridge/build-values.ts'
import type { ConnectorInput } from '../../../bridge/requests/connectors.ts'
import { UV_INSTALL_PAGE } from '../../../bridge/services/uv-page.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { counted } from '../../ui/counted.ts'
import { ChoiceList } from '../../ui/forms/choice-list.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { TextLink } from '../../ui/text-link.tsx'
import { useWork } from '../../ui/use-work.ts'
import { addOrNothing } from '../add-or-nothing.ts'
import { FormCard, type FormProps } from './form-card.tsx'

type Way = 'signin' | 'key'

const WAYS: { value: Way; label: string }[] = [
  { value: 'signin', label: 'Sign in with ElevenLabs (recommended)' },
  { value: 'key', label: 'Use an API key instead' },
]

/**
 * The two ways make different kinds of connector: signing in points to a web address and leaves
 * the key out, while the key way runs a program and hands it the key in its environment. Each has
 * its own `preset`.
 */
function inputOf(way: Way, key: string, agentId: string): ConnectorInput {
  const common = { name: 'ElevenLabs', agentIds: [agentId] }
  if (way === 'signin') return { ...common, kind: 'url', url: buildValues.elevenLabsUrl, preset: 'elevenlabs' }
  // Spaces around a pasted key are cut off here, so " abc " becomes `ELEVENLABS_API_KEY=abc`. The
  // form's `ready` trims as well, so a key of nothing but spaces can't be submitted.
  const envText = `ELEVENLABS_API_KEY=${key.trim()}`
  return { ...common, kind: 'command', commandLine: 'uvx elevenlabs-mcp', envText, preset: 'elevenlabs-key' }
}

/**
 * Both ways go through the same steps: add the connector, sign in if that way was chosen, then
 * test it. The typed key stays in state when the way changes, so switching back finds it again.
 */
export function ElevenLabsSetup({ agentId, onDone, onCancel }: FormProps) {
  const bridge = useBridge()
  const { busy, error, run } = useWork()
  const [way, setWay] = useState<Way>('signin')
  const [key, setKey] = useState('')
  // True only after a check has found that `uvx` is missing; it adds a warning and does not block
  // the Connect button.
  const [lacksUv, setLacksUv] = useState(false)
  const [status, setStatus] = useState('')

  // The way is set before the check is awaited, so the key field appears at once and the warning
  // may follow a little later. Signing in needs no local program, so that choice skips the check.
  async function choose(chosen: Way): Promise<void> {
    setWay(chosen)
    if (chosen !== 'key') return
    // A check that fails gives null, and `undefined === false` is false, so no warning shows. The
    // user is told that uv is missing only on a clear answer.
    const found = await bridge.checkPrograms(['uvx']).catch(() => null)
    setLacksUv(found?.uvx === false)
  }

  // Runs with the new connector's id, as the step handed to `addOrNothing`. The sign-in has to
  // finish before the test, which would otherwise reach the server without the account. A failure
  // in either rejects, and the form then shows the error in place of the status.
  async function setUp(id: string): Promise<void> {
    if (way === 'signin') {
      setStatus('Finish signing in in your browser…')
      await bridge.signInConnector(id)
    }
    // The check is what starts the program, so the word about its download stands for as long as that takes.
    setStatus(way === 'key' ? 'Starting it (the first time downloads it, so give it a minute)…' : 'Checking it works…')
    // The test returns the tools it found, and only their number is used.
    const { length } = await bridge.testConnector(id)
    setStatus(`Connected: ${counted(length, 'tool')}.`)
  }

  // Wipes the status of an earlier attempt, which would otherwise reappear while the new one
  // starts. `onDone` runs only if adding and setting up both succeed.
  function connect(): void {
    setStatus('')
    void run(() => addOrNothing(bridge, inputOf(way, key, agentId), setUp).then(onDone))
  }

  return (
    <FormCard
      title="ElevenLabs voice"
      error={error}
      busy={busy}
      action={way === 'signin' ? 'Sign in with ElevenLabs' : 'Connect'}
      ready={way === 'signin' || key.trim() !== ''}
      onSubmit={connect}
      onCancel={onCancel}
    >
      <p className="text-quiet leading-normal">
        Lets your agent speak: voice messages, sound effects, voice design. The audio plays right in the chat. Uses your
        ElevenLabs account and its credits.
      </p>
      <ChoiceList label="How to connect" quietLabel value={way} options={WAYS} disabled={busy} onChange={choose} />
      {way === 'key' && (
        <Field
          label="ElevenLabs API key"
          code
          type="password"
          placeholder="ElevenLabs API key (sk_…)"
          disabled={busy}
          value={key}
          onChange={event => setKey(event.target.value)}
          hint={
            <>
              This uses ElevenLabs' older server, which runs on this computer and needs{' '}
              <TextLink href={UV_INSTALL_PAGE}>uv</TextLink>.{' '}
              {lacksUv && <span className="text-warn">uv isn't installed yet.</span>} Audio is saved in your Music
              folder, under Tallowmere.
            </>
          }
        />
      )}
      {status && !error && (
        <p role="status" className="flex items-center gap-2 text-quiet">
          {busy && <Spinner />}
          {status}
        </p>
      )}
    </FormCard>
  )
}
