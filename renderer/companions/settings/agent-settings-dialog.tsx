/*
 * Shows a full page with the settings of the selected companion, and keeps the bodies of the
 * companions in `agentSettingsAside` mounted but hidden. The store holds which ids those are and
 * whether the page is open. Each id gets its own body, which reads the details through the bridge
 * and hands them to the form as its starting values. Closing first looks for unsaved edits, by a
 * `data-unsaved` mark in the DOM rather than by state passed up from the forms.
 */
import { useRef, useState } from 'react'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Column } from '../../ui/layout/screen.tsx'
import { ConfirmDialog } from '../../ui/overlays/confirm-dialog.tsx'
import { FullPage } from '../../ui/overlays/full-page.tsx'
import { ConnectionStatus } from '../../ui/states/connection-status.tsx'
import { LockedCompanion, useLocked } from '../../ui/states/locked-companion.tsx'
import { OpenedByHand } from '../../ui/states/opened-by-hand.tsx'
import { ReadingState } from '../../ui/states/reading-state.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { AgentForm } from './agent-form.tsx'
import { DeleteAgent } from './delete-agent.tsx'

/** Everything that can be set for the selected companion. */
export function AgentSettingsDialog() {
  const open = useAppStore(state => state.agentSettingsOpen)
  const setOpen = useAppStore(state => state.setAgentSettingsOpen)
  const aside = useAppStore(state => state.agentSettingsAside)
  // Part of each body's key: a change of backend identity mounts the bodies anew, so no form
  // carries its edits over to another backend.
  const identity = useAppStore(state => state.backendIdentity)
  const agentId = useAppStore(state => state.agentId)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name)
  // With aside ['a'] and agentId 'b', an open page holds ['a', 'b'] and a closed one only ['a'].
  const companions = open && agentId ? [...aside, agentId] : aside
  const shown = useRef<HTMLDivElement>(null)
  const [asksToDiscard, setAsksToDiscard] = useState(false)

  function close() {
    // The ref sits on the selected companion's wrapper alone, so edits in a hidden body don't hold
    // up closing.
    if (shown.current?.querySelector('[data-unsaved]')) setAsksToDiscard(true)
    else setOpen(false)
  }
  function discard(yes: boolean) {
    setAsksToDiscard(false)
    if (yes) setOpen(false)
  }
  return (
    <FullPage open={open} aside={aside.length > 0} onClose={close} title="Agent settings" subtitle={name}>
      <Column>
        {companions.map(id => (
          <div key={`${identity} ${id}`} ref={id === agentId ? shown : undefined} hidden={id !== agentId}>
            <AgentSettingsBody agentId={id} />
          </div>
        ))}
        {!agentId && <ConnectionStatus />}
      </Column>
      <ConfirmDialog open={asksToDiscard} onAnswer={discard} yes="Discard" danger>
        Discard your changes? What you typed has not been saved.
      </ConfirmDialog>
    </FullPage>
  )
}

function AgentSettingsBody({ agentId }: { agentId: string }) {
  const bridge = useBridge()
  // A locked companion can still be deleted, but its form isn't mounted.
  const locked = useLocked()
  const reading = useReading(agentId, () => bridge.getAgent(agentId))
  return (
    <>
      <ReadingState reading={reading} />
      {reading.value && (
        <div className="flex flex-col gap-8">
          <LockedCompanion />
          <OpenedByHand />
          {locked ? <DeleteAgent name={reading.value.name} /> : <AgentForm initial={reading.value} />}
        </div>
      )}
    </>
  )
}
