/*
 * Edits where agents run and saves it in one go. Typed text gathers in a draft, while the computer
 * for tools is kept apart, because it is only good for the account whose list it was picked from.
 * On submit both go through `updateFrom`, which picks the fields that belong to the chosen
 * backend. The saved `settings` remain the yardstick for whether the draft points to another
 * account.
 */
import { type FormEvent, useState } from 'react'
import type { Backend, ExecutionComputer, SettingsView } from '../../bridge/records/settings.ts'
import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { ChoiceList } from '../ui/forms/choice-list.tsx'
import { ConnectionStatus } from '../ui/states/connection-status.tsx'
import { useWork } from '../ui/use-work.ts'
import { CloudFields, type ConnectionDraft, ServerFields } from './connection-fields.tsx'
import { ExecutionComputerPicker } from './execution-computer-picker.tsx'
import { ReachableComputer } from './reachable-computer.tsx'

const BACKENDS: { value: Backend; label: string; detail: string }[] = [
  {
    value: 'local',
    label: 'This computer',
    detail: 'Agents and their memory are stored on this machine. No account needed.',
  },
  {
    value: 'cloud',
    label: 'Ruror Oviva',
    detail: 'Agents are stored in Ruror Oviva. Choose which computer runs their tools below.',
  },
  { value: 'remote', label: 'Self-hosted server', detail: 'Connect to a Letta app server you run yourself.' },
]

/** Where the companions live, with what the way there needs. Nothing changes before it is saved. */
export function ConnectionForm({ settings }: { settings: SettingsView }) {
  const saveSettings = useAppStore(state => state.saveSettings)
  const setSettingsOpen = useAppStore(state => state.setSettingsOpen)
  const { busy, error, run } = useWork()
  const [draft, setDraft] = useState<ConnectionDraft>({
    backend: settings.backend,
    apiKey: '',
    apiBaseUrl: settings.apiBaseUrl,
    serverUrl: settings.serverUrl,
    serverToken: '',
  })
  // Merges into the current draft rather than the one of this render, so two edits in a row don't
  // undo each other.
  const edit = (change: Partial<ConnectionDraft>) => setDraft(current => ({ ...current, ...change }))
  // Any typed key counts as another account, even if it equals the stored one, which can't be
  // compared here. Spaces around the base URL make no difference.
  const isOtherAccount = draft.apiKey.trim() !== '' || draft.apiBaseUrl.trim() !== settings.apiBaseUrl.trim()
  const [computer, chooseComputer] = useComputerChoice(settings, isOtherAccount)
  // The list of computers belongs to the saved connection. Until that is a cloud connection and
  // the draft keeps to the same account, the picker stays disabled.
  const saveFirst = isOtherAccount || settings.backend !== 'cloud'
  // The server URL is the one field that can't be left empty, and just for the self-hosted
  // backend.
  const canSave = draft.backend !== 'remote' || draft.serverUrl.trim() !== ''

  function save(event: FormEvent) {
    event.preventDefault()
    // Guards the handler itself, as the form can also be submitted from the keyboard.
    if (!canSave || busy) return
    void run(async () => {
      await saveSettings(updateFrom(draft, computer))
      // Runs after the save has succeeded. If it fails, the typed secrets stay in place for
      // another try.
      edit({ apiKey: '', serverToken: '' })
    })
  }

  return (
    <form onSubmit={save} className="flex flex-col gap-5">
      <ChoiceList
        label="Where Tallowmere runs your agents"
        options={BACKENDS}
        value={draft.backend}
        onChange={backend => edit({ backend })}
      />
      {draft.backend === 'cloud' && (
        <>
          <CloudFields settings={settings} draft={draft} onEdit={edit} />
          <ExecutionComputerPicker
            value={computer}
            onChange={chooseComputer}
            connectionRevision={settings.connectionRevision}
            disabled={busy || saveFirst}
            saveFirst={saveFirst}
          />
          {settings.backend === 'cloud' && <ReachableComputer settings={settings} />}
        </>
      )}
      {draft.backend === 'remote' && <ServerFields settings={settings} draft={draft} onEdit={edit} />}
      <footer className="flex items-start gap-2 border-line border-t pt-4">
        <ConnectionStatus chosen={draft.backend} error={error} />
        <Button look="plain" onClick={() => setSettingsOpen(false)}>
          Close
        </Button>
        <Button type="submit" look="first" busy={busy} disabled={!canSave}>
          Save
        </Button>
      </footer>
    </form>
  )
}

/** A computer that was chosen and not saved is dropped when the list that it came from no longer holds. */
function useComputerChoice({ executionComputer: saved, connectionRevision }: SettingsView, isOtherAccount: boolean) {
  // Compared as text, so a new settings object with the same contents doesn't lose the choice.
  const grounds = JSON.stringify([saved, connectionRevision, isOtherAccount])
  const [choice, setChoice] = useState({ grounds, computer: saved })
  // Resets during render, so React starts over before the stale choice is shown. With Shed saved
  // and Desk picked, typing a key flips `isOtherAccount`, the grounds differ and Shed is back.
  // Removing the key flips it again and leaves Shed, not Desk.
  if (choice.grounds !== grounds) setChoice({ grounds, computer: saved })
  return [choice.computer, (computer: ExecutionComputer | null) => setChoice({ grounds, computer })] as const
}

/** The settings of the other backends stay as they are, ready for a switch back, and so does a secret not replaced. */
function updateFrom(
  { backend, apiKey, apiBaseUrl, serverUrl, serverToken }: ConnectionDraft,
  executionComputer: ExecutionComputer | null,
): SettingsUpdate {
  // Spreading the empty string adds nothing, so without a typed key the update has no `apiKey` at
  // all.
  if (backend === 'cloud') return { backend, apiBaseUrl, executionComputer, ...(apiKey.trim() && { apiKey }) }
  if (backend === 'remote') return { backend, serverUrl, ...(serverToken.trim() && { serverToken }) }
  return { backend }
}
