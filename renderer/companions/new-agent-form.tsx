import { type FormEvent, useEffect, useRef, useState } from 'react'
import { requestFailure } from '../request-failure.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Field } from '../ui/field.tsx'
import { ModelPicker } from '../ui/model-picker.tsx'
import { describeCreateError, needsProvider } from './create-error.ts'

/** A companion that begins with a name and, if one likes, a model. */
export function NewAgentForm({ onClose }: { onClose: () => void }) {
  const models = useAppStore(state => state.models)
  const withoutModels = useAppStore(state => needsProvider(state.providers))
  const createAgent = useAppStore(state => state.createAgent)
  const openSettings = useAppStore(state => state.openSettings)
  const [name, setName] = useState('')
  const [model, setModel] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const shown = useRef(true)
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])

  async function create(event: FormEvent) {
    event.preventDefault()
    if (!name.trim() || busy) return
    setBusy(true)
    setError(null)
    try {
      await createAgent({ name, ...(model && !withoutModels && { model }) })
      // Dismissed meanwhile, the dialog may be open again for another one.
      if (shown.current) onClose()
    } catch (failure) {
      setError(describeCreateError(requestFailure(failure)))
      setBusy(false)
    }
  }

  return (
    <form onSubmit={create} className="flex flex-col gap-4">
      <Field
        label="Name"
        placeholder="My agent"
        data-autofocus
        value={name}
        onChange={event => setName(event.target.value)}
      />
      {withoutModels ? (
        <div className="flex flex-col items-start gap-2 rounded-box bg-panel p-4 leading-normal">
          <p className="font-medium">No model connected yet. That's fine.</p>
          <p className="text-quiet">
            The agent can be created now and get a model afterwards: a ChatGPT or Claude plan, an API key, or a local
            server like Ollama.
          </p>
          <Button
            small
            onClick={() => {
              onClose()
              openSettings('providers')
            }}
          >
            Connect a model first
          </Button>
        </div>
      ) : (
        <div className="flex flex-col gap-1.5">
          <span aria-hidden className="font-medium">
            Model
          </span>
          <ModelPicker value={model} models={models} onChange={setModel} placement="bottom" />
          <p className="text-quiet text-sm">You can switch models per chat later.</p>
        </div>
      )}
      {error && (
        <p role="alert" className="text-bad leading-normal">
          {error}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button look="plain" disabled={busy} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" look="first" busy={busy} disabled={!name.trim()}>
          {busy ? 'Creating' : 'Create agent'}
        </Button>
      </div>
    </form>
  )
}
