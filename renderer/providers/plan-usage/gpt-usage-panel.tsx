import { useState } from 'react'
import { PlanCard } from './plan-card.tsx'
import { GptUsagePending } from './usage-pending.tsx'
import { useGptUsage } from './use-gpt-usage.ts'

/** In the row of a connected ChatGPT plan; it reads as soon as it is shown. */
export function GptUsagePanel() {
  const state = useGptUsage(true)
  const [open, setOpen] = useState(false)
  if (!state.view) return <GptUsagePending state={state} />
  return (
    <div className={state.view.connected ? 'border-line border-t pt-4' : ''}>
      <PlanCard view={state.view} state={state} open={open} onToggle={() => setOpen(!open)} />
    </div>
  )
}
