import { useState } from 'react'
import type { NewAgent } from '../../bridge/requests/agents.ts'
import { requestFailure } from '../request-failure.ts'
import { needsProvider } from '../store/needs-provider.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { describeCreateError } from './create-error.ts'
import { useIsShown } from './settings/use-is-shown.ts'

interface Wish extends Omit<NewAgent, 'model'> {
  model: string | null
}

/** Creates the companion that a form describes, then closes the form's dialog, if that is still the one that is open. */
export function useCreation(onClose: () => void) {
  const createAgent = useAppStore(state => state.createAgent)
  const setNotice = useAppStore(state => state.setNotice)
  const withoutModels = useAppStore(needsProvider)
  const isShown = useIsShown()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  /** Gives whether there is a new companion now. */
  async function create({ model, ...wish }: Wish): Promise<boolean> {
    setBusy(true)
    setError(null)
    try {
      await createAgent({ ...wish, ...(model && !withoutModels && { model }) })
    } catch (failure) {
      const text = describeCreateError(requestFailure(failure))
      if (!text.includes('was created, but')) {
        setError(text)
        setBusy(false)
        return false
      }
      setNotice(text)
    }
    if (isShown()) onClose()
    return true
  }

  return { busy, error, create, clearError: () => setError(null) }
}
