/*
 * Asks for a name and an optional model and hands both to `useCreation`, which also gets `onClose`
 * and reports progress and errors back. Name and model live in this form alone and are gone when
 * it unmounts.
 */
import { type FormEvent, useState } from 'react'
import { Button } from '../ui/button.tsx'
import { Field } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Page } from './page.tsx'
import { StartingModel } from './starting-model.tsx'
import { useCreation } from './use-creation.ts'

/** A companion that begins with a name and, if one likes, a model. */
export function NewAgentForm({ onClose, onBack }: { onClose: () => void; onBack: () => void }) {
  const [name, setName] = useState('')
  const [model, setModel] = useState<string | null>(null)
  // `making` is compared with the trimmed name: while Rowan is being made, typing "Wren" shows the
  // note, but " Rowan " does not.
  const { busy, making, error, create } = useCreation(onClose)

  function submit(event: FormEvent) {
    event.preventDefault()
    // Blanks alone don't count as a name, and a second submit during a creation does nothing.
    // Trimming is for this check; the name is passed on as typed, and a `null` model means none
    // was picked.
    if (name.trim() && !busy) void create({ name, model })
  }

  return (
    <Page>
      <form onSubmit={submit} className="flex flex-col gap-4">
        <Field
          label="Name"
          placeholder="My agent"
          data-autofocus
          value={name}
          onChange={event => setName(event.target.value)}
        />
        <StartingModel
          value={model}
          onChange={setModel}
          placement="bottom"
          meanwhile="The agent can be created now and get a model afterwards: a ChatGPT or Claude plan, an API key, or a local server like Ollama."
          onClose={onClose}
        />
        <Failure>{error}</Failure>
        {making && making !== name.trim() && <Note>{making} is still being created.</Note>}
        <div className="flex flex-wrap justify-end gap-2">
          <Button look="plain" disabled={busy} onClick={onBack} className="-ml-3.5 mr-auto">
            ← Other ways to start
          </Button>
          <Button look="plain" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" look="first" busy={busy} disabled={!name.trim()}>
            {busy ? 'Creating' : 'Create agent'}
          </Button>
        </div>
      </form>
    </Page>
  )
}
