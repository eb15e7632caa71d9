import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Column } from '../../ui/layout/screen.tsx'
import { FullPage } from '../../ui/overlays/full-page.tsx'
import { ConnectionStatus } from '../../ui/states/connection-status.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { AgentForm } from './agent-form.tsx'
import { useFirstRead } from './use-first-read.ts'

/** Everything that can be set for the selected companion. */
export function AgentSettingsDialog() {
  const open = useAppStore(state => state.agentSettingsOpen)
  const setOpen = useAppStore(state => state.setAgentSettingsOpen)
  const epoch = useAppStore(state => state.backendEpoch)
  const agentId = useAppStore(state => state.agentId)
  const isConnected = useAppStore(({ connection }) => connection?.status === 'ready')
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name)
  return (
    <FullPage open={open} onClose={() => setOpen(false)} title="Agent settings" subtitle={name}>
      <Column>
        {open && agentId && isConnected && (
          <AgentSettingsBody key={`${epoch} ${agentId}`} agentId={agentId} backendEpoch={epoch} />
        )}
        {!isConnected && <ConnectionStatus />}
      </Column>
    </FullPage>
  )
}

function AgentSettingsBody({ agentId, backendEpoch }: { agentId: string; backendEpoch: number }) {
  const bridge = useBridge()
  const { value: agent, error } = useFirstRead(agentId, bridge.getAgent)
  return (
    <>
      {agent && (
        <div className="flex flex-col gap-8">
          <AgentForm initial={agent} backendEpoch={backendEpoch} />
        </div>
      )}
      {!agent && !error && <Loading />}
      <Failure>{error}</Failure>
    </>
  )
}
