// The voice that a connector speaks with unless a companion names another.
import { type FormEvent, useState } from 'react'
import type { ConnectorVoice } from '../../../bridge/requests/connectors.ts'
import { DEFAULT_VOICE_MODEL } from '../../../bridge/services/voice-model.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Field, Select } from '../../ui/forms/field.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { useWork } from '../../ui/use-work.ts'
import type { CardProps } from './card-frame.tsx'

/**
 * The keys are sent to the bridge as they stand, and their order is the order of the options. The
 * word "(default)" is plain text in a label, so it has to be kept in step with
 * `DEFAULT_VOICE_MODEL` by hand.
 */
const VOICE_MODELS = {
  eleven_v3: 'Eleven v3: most expressive, understands [whispers] and [laughs] (default)',
  eleven_v4: "Eleven v4: ElevenLabs' newest",
  eleven_multilingual_v2: 'Multilingual v2: steady and natural, many languages',
  eleven_turbo_v2_5: 'Turbo v2.5: quick',
  eleven_flash_v2_5: 'Flash v2.5: fastest and cheapest',
}

/**
 * The anchors demand exactly 20 letters or digits, so a longer text that merely contains such a
 * run doesn't pass.
 */
const VOICE_ID = /^[A-Za-z0-9]{20}$/

export function VoicePicker({ list, connector: { id, preset, defaultVoice, voiceModel } }: CardProps) {
  const bridge = useBridge()
  const { error, run } = useWork()
  // Null means that no list has arrived yet and shows the button. An empty list is still a list
  // and shows the select.
  const [voices, setVoices] = useState<ConnectorVoice[] | null>(null)
  const [isListing, setIsListing] = useState(false)
  const [typed, setTyped] = useState('')

  // The shown voice comes from the connector's props, so the list is loaded again after storing.
  // If storing is refused, the load is skipped. Null clears the voice.
  const setVoice = (voice: ConnectorVoice | null) => run(() => bridge.setConnectorVoice(id, voice).then(list.load))
  // The default is stored as null rather than by its name, and the select turns null back into
  // `DEFAULT_VOICE_MODEL`. A connector left on the default therefore follows that constant when it
  // changes.
  const setModel = (model: string) =>
    run(() => bridge.setConnectorVoiceModel(id, model === DEFAULT_VOICE_MODEL ? null : model).then(list.load))

  // After a failure `voices` is still null, so the button comes back and can be pressed again.
  // This counts on `run` not rejecting, or `isListing` would stay true and the button disabled.
  async function listVoices(): Promise<void> {
    setIsListing(true)
    await run(async () => setVoices(await bridge.listConnectorVoices(id)))
    setIsListing(false)
  }

  // Twenty letters or digits are sent as both id and name, because the real name isn't known here.
  // Anything else goes out as a name alone: 21 characters fail the pattern.
  function takeTyped(event: FormEvent): void {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const name = typed.trim()
    if (name === '') return
    void setVoice({ id: VOICE_ID.test(name) ? name : '', name })
    // Runs without waiting for the answer, so the field is emptied even when storing fails.
    setTyped('')
  }

  return (
    <div className="flex flex-col gap-2 border-line border-t pt-3">
      <div className="flex min-h-7 items-center gap-2">
        <p className="min-w-0 truncate">
          <span className="font-medium">Voice:</span> {defaultVoice?.name ?? 'the agent chooses'}
        </p>
        {defaultVoice && (
          <Button small look="plain" onClick={() => setVoice(null)}>
            Clear
          </Button>
        )}
      </div>
      <form onSubmit={takeTyped} className="flex flex-wrap items-center gap-2">
        {voices ? (
          <Select
            label="Voice"
            quietLabel
            autoFocus
            className="w-56"
            value={voices.find(voice => voice.id === defaultVoice?.id)?.id ?? ''}
            onChange={event => setVoice(voices.find(voice => voice.id === event.target.value) ?? null)}
          >
            <option value="" disabled>
              Pick a voice…
            </option>
            {voices.map(voice => (
              <option key={voice.id} value={voice.id}>
                {voice.name}
              </option>
            ))}
          </Select>
        ) : (
          <Button disabled={isListing} onClick={listVoices}>
            {isListing ? 'Loading…' : 'Choose from my voices'}
          </Button>
        )}
        <span className="text-quiet">or</span>
        <Field
          label="Voice name or ID"
          quietLabel
          placeholder="Voice name or ID"
          maxLength={200}
          className="w-56"
          value={typed}
          onChange={event => setTyped(event.target.value)}
        />
      </form>
      {preset === 'elevenlabs' && (
        <div className="flex items-center gap-2">
          <span aria-hidden className="font-medium">
            Model:
          </span>
          <Select
            label="Speech model"
            quietLabel
            className="min-w-0"
            value={voiceModel ?? DEFAULT_VOICE_MODEL}
            onChange={event => setModel(event.target.value)}
          >
            {Object.entries(VOICE_MODELS).map(([model, label]) => (
              <option key={model} value={model}>
                {label}
              </option>
            ))}
          </Select>
        </div>
      )}
      <Failure>{error}</Failure>
    </div>
  )
}
