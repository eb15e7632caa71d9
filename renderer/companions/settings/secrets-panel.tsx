/*
 * Lists the names of a companion's secrets and lets them be added or removed. The list is read
 * once for the agent, and after each change it is replaced by the names the bridge returns, so the
 * panel never works out a new list itself. Adding and removing share one piece of work, so while
 * either runs the other has to wait.
 */
import { type FormEvent, useState } from 'react'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { CardList } from '../../ui/layout/card.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { useWork } from '../../ui/use-work.ts'

/** A secret's name as it is typed: "spotify token" becomes SPOTIFY_TOKEN. */
const asSecretName = (typed: string) => typed.toUpperCase().replace(/[^A-Z0-9_]/g, '_')

/** Private values for a companion's tools. Only their names ever come back here. */
export function SecretsPanel({ agentId }: { agentId: string }) {
  const bridge = useBridge()
  // False as well while there is no connection.
  const isOnCloud = useAppStore(({ connection }) => connection?.backend === 'cloud')
  // `setNames` puts the answer to a change in the place of what was read, even if the first
  // reading hasn't come back yet.
  const { value: names, error: readError, tell: setNames } = useReading(agentId, () => bridge.listSecretNames(agentId))
  const { busy, error: changeError, run } = useWork({ toldLater: true })
  // Held as asSecretName returns it: typing "my-key 2" gives MY_KEY_2, so the field already shows
  // the name that will be sent.
  const [name, setName] = useState('')
  // Kept exactly as typed, since spaces may belong to a secret.
  const [value, setValue] = useState('')
  // The value is compared without trimming, so two spaces can be saved but an empty field can't.
  const canAdd = name.trim() !== '' && value !== '' && !busy
  // An old error is hidden while a new attempt runs. After that, the failure of a change goes
  // before the failure of the reading.
  const error = busy ? null : (changeError ?? readError)

  // The order matters: the fields are emptied only once the request has succeeded, so after a
  // failure the name and value are still there for another try.
  const change = (request: () => Promise<string[]>) =>
    run(async () => {
      setNames(await request())
      setName('')
      setValue('')
    })

  // Enter in a field can submit the form too, so the condition of the button is checked again
  // here. Without preventDefault the browser would load the page anew.
  function add(event: FormEvent) {
    event.preventDefault()
    if (canAdd) void change(() => bridge.setSecret(agentId, name, value))
  }

  return (
    <Section
      title="Secrets"
      lead="Private values the agent's skills and tools can use, like an API key, without putting them in memory or chats. Values are never shown again."
    >
      {isOnCloud && (
        <InlineNotice>
          They are kept on this computer, for replies that run here. Other places don't have them.
        </InlineNotice>
      )}
      {!names && !error && <Loading />}
      {names && names.length > 0 && (
        <CardList aria-label="Secrets">
          {names.map(secret => (
            <li key={secret} className="flex min-h-11 items-center gap-3 py-1 pr-2 pl-4">
              <span className="min-w-0 flex-1 truncate font-mono text-sm">{secret}</span>
              <span aria-hidden className="text-hint">
                ••••••
              </span>
              <Button
                small
                look="plain"
                data-removes
                aria-label={`Remove ${secret}`}
                disabled={busy}
                onClick={() => change(() => bridge.removeSecret(agentId, secret))}
              >
                Remove
              </Button>
            </li>
          ))}
        </CardList>
      )}
      <form data-unsaved={(value !== '' && !busy) || undefined} onSubmit={add} className="flex items-start gap-2">
        <Field
          label="Secret name"
          quietLabel
          placeholder="NAME"
          code
          className="min-w-0 flex-1"
          value={name}
          onChange={event => setName(asSecretName(event.target.value))}
        />
        <Field
          label="Secret value"
          quietLabel
          type="password"
          placeholder="Value"
          autoComplete="off"
          className="min-w-0 flex-1"
          value={value}
          onChange={event => setValue(event.target.value)}
        />
        <Button type="submit" busy={busy} disabled={!canAdd}>
          Add
        </Button>
      </form>
      <Failure>{error}</Failure>
    </Section>
  )
}
