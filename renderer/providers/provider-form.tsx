/*
 * Collects what a provider needs to be connected and sends it to the store. The chosen method
 * decides which fields are shown, checked and sent, while the typed values live in one record for
 * all methods. A connection that exists already is updated under its own name. The caller hears of
 * a success only while the form is still on the page.
 */
import { type FormEvent, useRef, useState } from 'react'
import type { ProviderSummary } from '../../bridge/records/providers.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { ChoiceList } from '../ui/forms/choice-list.tsx'
import { Field } from '../ui/forms/field.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { useWork } from '../ui/use-work.ts'

interface ProviderFormProps {
  provider: ProviderSummary
  onConnected: () => void
}

/** Connects a provider with a key or an address. */
export function ProviderForm({ provider, onConnected }: ProviderFormProps) {
  const connectProvider = useAppStore(state => state.connectProvider)
  const { busy, error, run } = useWork({ toldLater: true })
  // React empties this ref when the form is taken off the page, which is how connect learns that
  // nobody waits for it any more.
  const form = useRef<HTMLFormElement>(null)
  const { authMethods } = provider
  const [methodId, setMethodId] = useState(authMethods[0]?.id)
  const stored = provider.connections[0]
  // Keyed by field, so switching the method loses nothing. Values of fields that the chosen method
  // lacks stay here and aren't sent.
  const [typed, setTyped] = useState<Record<string, string>>({ baseUrl: stored?.baseUrl ?? '' })
  // A provider without methods has no methodId, and falls back to its own fields.
  const fields = authMethods.find(({ id }) => id === methodId)?.fields ?? provider.fields
  /** A stored secret never comes back here, and stays when it is left empty. An emptied address doesn't. */
  const isKept = (secret: boolean) => secret && stored?.authType === 'api'
  // Trimming only decides whether something was typed; the value is sent as it stands, spaces
  // included.
  const complete = fields.every(({ key, required, secret }) => !required || typed[key]?.trim() || isKept(secret))

  function connect(event: FormEvent) {
    event.preventDefault()
    // A form can also be submitted with the Enter key, so the button's state isn't relied on
    // alone.
    if (!complete || busy) return
    void run(async () => {
      await connectProvider({
        providerId: provider.id,
        ...(stored && { providerName: stored.name }),
        ...(methodId && { authMethodId: methodId }),
        fields: Object.fromEntries(fields.map(({ key }) => [key, typed[key] ?? ''])),
      })
      // Whoever has opened another provider meanwhile is writing there.
      if (form.current) onConnected()
    })
  }

  return (
    <form ref={form} onSubmit={connect} className="flex flex-col gap-4">
      {authMethods.length > 1 && (
        <ChoiceList
          label="How to connect"
          options={authMethods.map(({ id, label, description }) => ({ value: id, label, detail: description }))}
          value={methodId!}
          onChange={setMethodId}
        />
      )}
      {fields.map(({ key, label, placeholder, secret, required }, index) => (
        <Field
          key={key}
          label={required ? label : `${label} (optional)`}
          code
          type={secret ? 'password' : 'text'}
          placeholder={isKept(secret) ? 'Leave empty to keep the stored one' : (placeholder ?? undefined)}
          autoFocus={index === 0}
          value={typed[key] ?? ''}
          onChange={event => setTyped({ ...typed, [key]: event.target.value })}
        />
      ))}
      <Failure>{error}</Failure>
      <Button type="submit" look="first" busy={busy} disabled={!complete} className="self-start">
        {provider.connections.length > 0 ? 'Update' : 'Connect'}
      </Button>
    </form>
  )
}
