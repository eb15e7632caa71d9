/*
 * Lets the person keep this computer reachable, name it and see how its connection stands. The
 * stored settings come in as props, while the live status comes from the bridge, first by asking
 * and then by events. The switch saves on each change; the name is a local draft, saved on Enter,
 * on leaving the field and when the component goes away.
 */
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react'
import type { ComputerStatus } from '../../bridge/records/connection.ts'
import type { SettingsView } from '../../bridge/records/settings.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Field } from '../ui/forms/field.tsx'
import { Switch } from '../ui/forms/switch.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { useSave } from './use-save.ts'

/** Remote Access: this computer as a place for messages from elsewhere. It is saved at once, apart from the form. */
export function ReachableComputer({ settings: { reachableComputer, computerName } }: { settings: SettingsView }) {
  const { error, save } = useSave()
  const status = useComputerStatus()
  const [name, setName] = useState(computerName)
  // The draft follows the stored name, so a change made elsewhere replaces what stands in the
  // field.
  useEffect(() => setName(computerName), [computerName])
  // The name in use comes first, then the draft. With an empty `status.name` and the draft "Desk"
  // the line says "Desk".
  const line = reachableComputer && status && statusLine(status, status.name || name || 'this computer')
  // A stored name that differs during work is not in use yet: reachable as "Old" with "Desk"
  // stored, the line adds that it will be called Desk.
  const isToBeRenamed = status?.state === 'working' && computerName !== '' && status.name !== computerName

  // "Desk " against a stored "Desk" saves nothing, so leaving the field untouched costs no call.
  // An emptied field does count as a change.
  const keep = () => name.trim() !== computerName && save({ computerName: name })

  // Escape closes the settings without leaving the field first.
  const keepAtLast = useEffectEvent(keep)
  // Only the cleanup does anything. The effect event gives it the latest draft, where a plain
  // closure would hold the one from the first render.
  useEffect(() => () => void keepAtLast(), [])

  function keepOnEnter(event: KeyboardEvent<HTMLInputElement>) {
    // While a word is being composed, Enter accepts that word and must not save.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // The form around it would be saved.
    event.preventDefault()
    keep()
  }

  return (
    <div className="flex flex-col gap-2 border-line border-t pt-3">
      <Switch
        label="Keep this computer reachable from Ruror Oviva"
        hint="While Tallowmere is open, your agents can work on this computer when you message them from the Letta website or app, or from a schedule. No terminal window needed. Approvals for those messages are answered where you sent them from."
        checked={reachableComputer}
        onChange={checked => save({ reachableComputer: checked })}
      />
      {reachableComputer && (
        <Field
          label="Name on Letta"
          maxLength={80}
          placeholder={status?.name || "Its existing name, or this computer's own"}
          value={name}
          onChange={event => setName(event.target.value)}
          onKeyDown={keepOnEnter}
          onBlur={keep}
        />
      )}
      {line && (
        <p role="status" className={`wrap-anywhere text-sm ${line.look}`}>
          {line.text}
          {isToBeRenamed && `. It will be called ${computerName} when that is done.`}
        </p>
      )}
      <Failure>{error}</Failure>
    </div>
  )
}

/**
 * Null means that no line is drawn. A state without a case of its own is told as not reachable.
 */
function statusLine({ state, error }: ComputerStatus, name: string): { text: string; look: string } | null {
  switch (state) {
    case 'off':
      return null
    case 'connected':
      return { text: `Reachable as ${name}`, look: 'text-good' }
    case 'working':
      return { text: `Reachable as ${name} · working on something now`, look: 'text-good' }
    case 'starting':
      return { text: `Connecting as ${name}…`, look: 'text-quiet' }
    case 'reconnecting':
      return { text: error ? `Reconnecting: ${error}` : 'Reconnecting…', look: 'text-quiet' }
    default:
      return { text: `Not reachable: ${error || 'the Letta listener stopped.'}`, look: 'text-bad' }
  }
}

/**
 * Null until the first answer or event. A failed first question is passed over, and a later event
 * can still fill it.
 */
function useComputerStatus(): ComputerStatus | null {
  const bridge = useBridge()
  const [status, setStatus] = useState<ComputerStatus | null>(null)
  useEffect(() => {
    bridge.getComputerStatus().then(
      // What was pushed meanwhile is newer.
      first => setStatus(pushed => pushed ?? first),
      () => {},
    )
    // Subscribed in the same run as the question, so no event slips in between. The returned
    // function ends the subscription.
    return bridge.onEvent(event => {
      if (event.type === 'computer.status') setStatus(event.status)
    })
  }, [bridge])
  return status
}
