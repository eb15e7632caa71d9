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
  const nameOf = (agentId: string) => agents.find(({ id }) => id === agentId)?.name
  return [...bySource].map(([agentId, restored]) => {
    // On a new computer only the copy has a name.
    const name = nameOf(agentId) ?? nameOf(restored[0]!.targetAgentId) ?? agentId
    return (
      <Card key={agentId} as="section" aria-label={name}>
        <h3 className="truncate font-medium">{name}</h3>
        <RestoredCopies copies={restored} disabled={disabled} onHandover={copies.read} />
      </Card>
    )
  })
}
