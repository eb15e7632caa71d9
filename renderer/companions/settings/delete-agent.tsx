/*
 * Deletes the companion in two steps: a button, then in its place a form that wants the name
 * typed. The outer component holds only which step is shown, so cancelling unmounts the form and
 * what was typed is gone the next time. The deletion is the store's `deleteAgent`, which gets no
 * id from here; `useWork` supplies the progress and the failure shown in the form.
 */
import { type FormEvent, useState } from 'react'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { FormButtons } from '../../ui/forms/form-sheet.tsx'
import { useInnerPart } from '../../ui/keyboard/use-inner-part.ts'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { Section } from '../../ui/layout/section.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import { useWork } from '../../ui/use-work.ts'

export function DeleteAgent({ name }: { name: string }) {
  const [isAsking, setAsking] = useState(false)
  const opener = useOpener(isAsking)
  return isAsking ? (
    <Section title="Delete this agent">
      <ConfirmDeletion name={name} onCancel={() => setAsking(false)} />
    </Section>
  ) : (
    <Section
      title="Delete this agent"
      lead="Removes the agent, its memory, and all of its chats. This cannot be undone."
    >
      <Button ref={opener} className="self-start" onClick={() => setAsking(true)}>
        Delete...
      </Button>
    </Section>
  )
}

/**
 * Stands outside the component so that the ref callback stays the same function. Written inline it
 * would be called again at each render, and so scroll at each key typed.
 */
const reveal = (element: HTMLElement | null) => element?.scrollIntoView({ block: 'nearest' })

/** Only who types the name deletes the companion. */
function ConfirmDeletion({ name, onCancel }: { name: string; onCancel: () => void }) {
  const deleteAgent = useAppStore(state => state.deleteAgent)
  const { busy, error, run } = useWork()
  const [typed, setTyped] = useState('')
  // Does nothing while the deletion runs, in step with the disabled Cancel button.
  const onKeyDown = useInnerPart(() => !busy && onCancel())
  // An exact comparison: for "Mira" neither "mira" nor "Mira " will do.
  const canDelete = typed === name && !busy

  function submit(event: FormEvent) {
    // Comes before the check, so a refused submit doesn't make the browser load a page either.
    event.preventDefault()
    if (canDelete) void run(deleteAgent)
  }

  return (
    <form ref={reveal} onSubmit={submit} onKeyDown={onKeyDown} className="flex flex-col gap-3">
      <p className="leading-normal">
        Type <strong className="wrap-anywhere font-semibold">{name}</strong> to delete this agent, its memory, and all
        of its chats.
      </p>
      <Field
        ref={takeFocus}
        label="The agent's name"
        quietLabel
        spellCheck={false}
        autoComplete="off"
        value={typed}
        onChange={event => setTyped(event.target.value)}
      />
      <Failure>{error}</Failure>
      <FormButtons>
        <Button look="plain" disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" look="danger" busy={busy} disabled={!canDelete}>
          Delete permanently
        </Button>
      </FormButtons>
    </form>
  )
}
