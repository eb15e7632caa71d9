import { useState } from 'react'
import type { NewAgent } from '../../bridge/requests/agents.ts'
import { needsProvider } from '../store/needs-provider.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { useIsShown } from '../ui/use-is-shown.ts'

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

/** Why a companion couldn't be created, with what helps when it was the model. */
export function describeCreateError(message: string): string {
  if (!/unknown model/i.test(message)) return message
  const name = /unknown model:\s*(\S+)/i.exec(message)?.[1]
  return `${name ? `The model ${name}` : 'That model'} wasn't accepted when creating the agent. Leave the model on Default and pick it in the chat afterwards, or check its provider in Settings → Providers.`
}
