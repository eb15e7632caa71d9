// One chat's follow-ups as the panel has them. One operation runs at a time, and the panel reads anew after each.
import { useRef, useState } from 'react'
import { DEFAULT_FOLLOWUP_POLICY, type FollowupPolicy } from '../../bridge/records/followups.ts'
import { draftKey } from '../store/kept-drafts.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { useKeptForm } from '../ui/use-kept-form.ts'
import { useReading } from '../ui/use-reading.ts'
import { useWork } from '../ui/use-work.ts'

export type Followups = ReturnType<typeof useFollowups>

export function useFollowups(agentId: string, chatId: string) {
  const bridge = useBridge()
  const reading = useReading(`${agentId} ${chatId}`, () => bridge.getFollowups(agentId, chatId))
  /** What stands in the form, once something was changed there. */
  const kept = useKeptForm<FollowupPolicy>(draftKey(`followup-policy ${chatId}`, agentId))
  const [edited, setEdited] = useState(kept.draft)
  const [acknowledgedFor, acknowledge] = useState<string | null>(null)
  const [managing, setManaging] = useState(edited !== null)
  const work = useWork()
  const isLocked = useRef(false)

  async function run(operation: () => Promise<unknown>): Promise<void> {
    if (isLocked.current) return
    isLocked.current = true
    await work.run(async () => {
      await operation()
      await reading.read()
    })
    isLocked.current = false
  }

  return {
    agentId,
    chatId,
    reading,
    view: reading.value,
    policy: edited ?? reading.value?.policy ?? DEFAULT_FOLLOWUP_POLICY,
    setPolicy(policy: FollowupPolicy) {
      setEdited(policy)
      if (JSON.stringify(policy) === JSON.stringify(reading.value?.policy)) kept.close()
      else kept.change(policy)
    },
    acknowledgedFor,
    acknowledge,
    managing,
    setManaging,
    busy: work.busy,
    error: work.error,
    run,
    /** The form's settings are stored, so that it shows the stored ones again. */
    policySaved() {
      setEdited(null)
      kept.close()
      acknowledge(null)
      setManaging(false)
    },
  }
}
