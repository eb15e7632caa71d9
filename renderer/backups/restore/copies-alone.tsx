import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Card } from '../../ui/layout/card.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { RestoredCopies } from './restored-copies.tsx'

/** While the backups are out of reach: a handover can be taken back all the same, and a copy be opened. */
export function CopiesAlone({ disabled }: { disabled: boolean }) {
  const bridge = useBridge()
  const agents = useAppStore(state => state.agents)
  const copies = useReading('copies', bridge.listRecoveryCopies, { alsoOffline: true })
  const bySource = Map.groupBy(copies.value ?? [], copy => copy.sourceAgentId)
  return [...bySource].map(([agentId, restored]) => {
    const name = agents.find(({ id }) => id === agentId)?.name ?? agentId
    return (
      <Card key={agentId} as="section" aria-label={name}>
        <h3 className="truncate font-medium">{name}</h3>
        <RestoredCopies copies={restored} disabled={disabled} onHandover={copies.read} />
      </Card>
    )
  })
}
