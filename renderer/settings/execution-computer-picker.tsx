/*
 * Lets the user pick the computer on which chat tools run, with null standing for this one.
 * useComputers reads the list over the bridge and hands back computers, an error and a loading
 * flag. The picker turns these into options and one status line, and passes the choice up through
 * onChange. The picker keeps no copy of the selection, so the parent must feed the new value back
 * in. A chosen computer that is offline or missing from the list stays selected and is marked
 * unavailable.
 */
import { useEffect, useState } from 'react'
import type { ExecutionComputer } from '../../bridge/records/settings.ts'
import type { ComputerSummary } from '../../bridge/requests/execution.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Disclosure } from '../ui/disclosure.tsx'
import { Select } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'

/**
 * Shown only while another computer is chosen, since none of it applies to this one.
 */
const LIMITS =
  "The selected computer must be online. Its own runtime tools and integrations stay there. Desktop-only extras (Tallowmere connectors, vault, calendar and image tools) are not registered for remote chats. This desktop's bot gateway is paused; existing bots on the remote computer are left alone. Remote file downloads/previews and the desktop runtime-command runner are not available yet."

interface PickerProps {
  /** Null is this computer. */
  value: ExecutionComputer | null
  onChange: (next: ExecutionComputer | null) => void
  /**
   * Part of the key that useComputers reads by, so a changed revision drops the old list and asks
   * again.
   */
  connectionRevision: string
  disabled: boolean
  /** The list would be that of another account. */
  saveFirst: boolean
}

/** The computer on which chats without a place of their own run. One that is away stays chosen. */
export function ExecutionComputerPicker({ value, onChange, connectionRevision, disabled, saveFirst }: PickerProps) {
  const { computers, loading, error, refresh } = useComputers(connectionRevision, saveFirst)
  // Undefined when nothing is chosen, when the chosen computer is missing from the list, and while
  // a read is running. The last case is why the red warning below waits for loading to end.
  const listed = computers.find(({ deviceId }) => deviceId === value?.deviceId)
  const found = computers.length === 0 ? 'No connected computers found.' : 'Choose an online computer.'
  // The order matters: with saveFirst no read takes place, so that text comes before loading, and
  // a failure comes before the wording for an empty list.
  const status = saveFirst
    ? 'Save connection first to choose a computer.'
    : loading
      ? 'Loading computers…'
      : (error ?? found)

  // The empty id is the option for this computer and becomes null. An id that is unknown or not
  // online is ignored, so the selection stays as it was.
  function choose(chosenId: string) {
    const computer = computers.find(({ deviceId, status }) => deviceId === chosenId && status === 'online')
    if (chosenId === '') onChange(null)
    else if (computer) onChange({ deviceId: computer.deviceId, name: computer.name })
  }

  return (
    <div className="flex flex-col gap-1.5">
      <Select
        label="Run tools on"
        value={value?.deviceId ?? ''}
        disabled={disabled || loading}
        onChange={event => choose(event.target.value)}
      >
        <option value="">This computer</option>
        {value && !listed && (
          <option value={value.deviceId} disabled>
            {value.name} — unavailable
          </option>
        )}
        {computers.map(({ deviceId, name, status }) => (
          <option key={deviceId} value={deviceId} disabled={status !== 'online'}>
            {status === 'offline' ? `${name} — offline (unavailable)` : name}
          </option>
        ))}
      </Select>
      <div className="flex items-center gap-2">
        <p role="status" className={`wrap-anywhere min-w-0 flex-1 text-sm ${error ? 'text-bad' : 'text-quiet'}`}>
          {status}
        </p>
        <Button small look="plain" disabled={disabled || loading} onClick={refresh}>
          Refresh
        </Button>
      </div>
      {value && !loading && !saveFirst && listed?.status !== 'online' && (
        <p className="text-bad text-sm">
          {value.name} is unavailable. It remains selected; tools will not fall back to this computer.
        </p>
      )}
      {value && (
        <p className="wrap-anywhere text-quiet text-sm">
          Remote working folder: {listed?.workingDirectory ?? 'Uses the selected computer’s working folder'}
        </p>
      )}
      <p className="text-quiet text-sm">
        Your Cloud agent and history stay unchanged. This chooses where chat tools execute.
      </p>
      {value && <Disclosure summary="Remote execution: first-version limits">{() => <Note>{LIMITS}</Note>}</Disclosure>}
    </div>
  )
}

function useComputers(connectionRevision: string, saveFirst: boolean) {
  const bridge = useBridge()
  const [refreshes, setRefreshes] = useState(0)
  // A result carries the key it was read for, which lets a render tell an outdated result from a
  // current one.
  const [read, setRead] = useState<{ readingKey: string; computers?: ComputerSummary[]; error?: string } | null>(null)
  // Revision "r1" gives "r1 0", and after one Refresh "r1 1". Null means that nothing may be read
  // yet.
  const readingKey = saveFirst ? null : `${connectionRevision} ${refreshes}`

  useEffect(() => {
    if (readingKey === null) return setRead(null)
    let isCurrent = true
    bridge.listExecutionComputers().then(
      computers => isCurrent && setRead({ readingKey, computers }),
      failure => isCurrent && setRead({ readingKey, error: requestFailure(failure) }),
    )
    // A reply that arrives after the key changed or the picker closed is dropped, so a slow old
    // read can't overwrite a newer one.
    return () => {
      isCurrent = false
    }
  }, [bridge, readingKey])

  // Compared while rendering, so the old list vanishes as soon as the key changes, before the
  // effect has started the next read.
  const current = read?.readingKey === readingKey ? read : null
  return {
    computers: current?.computers ?? [],
    error: current?.error,
    loading: !saveFirst && !current,
    refresh: () => setRefreshes(count => count + 1),
  }
}
