/*
 * Lets the user tick connectors found in other programs and copies them to the agent. Ticks are
 * kept as keys made of source and name, and each render works out from them which candidates are
 * picked. Those picks set the checkboxes, the button's count and the request, so the three can't
 * disagree.
 */
import { useState } from 'react'
import type { ConnectorImport } from '../../../bridge/requests/connectors.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { useWork } from '../../ui/use-work.ts'
import { FormCard, type FormProps } from './form-card.tsx'

/** Both programs may have a server of the same name. */
const importKey = ({ from, name }: ConnectorImport) => `${from}\n${name}`

export function ImportPanel({ agentId, candidates, onDone, onCancel }: FormProps & { candidates: ConnectorImport[] }) {
  const bridge = useBridge()
  const { busy, error, run } = useWork()
  // Holds keys, not candidate objects, so ticks still match if the list is loaded anew with fresh
  // objects.
  const [ticked, setTicked] = useState<string[]>([])
  // A candidate that has been added already drops out even if its key is still ticked. The result
  // follows the order of the list, not the order of ticking.
  const picked = candidates.filter(candidate => !candidate.already && ticked.includes(importKey(candidate)))
  // Just the source and name are sent, enough to identify each server; the summary is only for
  // display.
  const picks = picked.map(({ from, name }) => ({ from, name }))

  function rowOf(candidate: ConnectorImport) {
    const { name, from, already, summary } = candidate
    const key = importKey(candidate)
    return (
      <li key={key} className={already ? 'text-quiet' : ''}>
        <Checkbox
          label={
            <>
              <span className="font-medium">{name}</span>{' '}
              <span className="text-quiet text-sm">
                from {from}
                {already && ' · already added'}
              </span>
            </>
          }
          checked={picked.includes(candidate)}
          disabled={already || busy}
          onChange={on => setTicked(on ? [...ticked, key] : ticked.filter(other => other !== key))}
        />
        <p className="ml-6 truncate font-mono text-quiet text-xs leading-5">{summary}</p>
      </li>
    )
  }

  return (
    <FormCard
      title="Copy from Claude"
      error={error}
      busy={busy}
      action={picks.length > 0 ? `Copy ${picks.length}` : 'Copy'}
      ready={picks.length > 0}
      onSubmit={() => run(() => bridge.importConnectors(picks, [agentId]).then(onDone))}
      onCancel={onCancel}
    >
      <p className="text-quiet leading-normal">
        Connectors you set up in Claude Desktop or Claude Code. Their keys come along and are stored encrypted.
      </p>
      <ul className="flex flex-col gap-3">{candidates.map(rowOf)}</ul>
    </FormCard>
  )
}
