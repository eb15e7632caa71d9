import type { NewAgent } from '../../bridge/requests/agents.ts'
import { needsProvider } from '../store/needs-provider.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { useIsShown } from '../ui/use-is-shown.ts'
import { useLongWork } from '../ui/use-long-work.ts'

interface Wish extends Omit<NewAgent, 'model'> {
  model: string | null
}

/**
 * Creates the companion that a form describes, then closes the form's dialog, if that is still the one that is open.
 * One is made at a time, whatever becomes of the dialog.
 */
export function useCreation(onClose: () => void) {
  const createAgent = useAppStore(state => state.createAgent)
  const withoutModels = useAppStore(needsProvider)
  const isShown = useIsShown()
  const creation = useLongWork('createAgent', null)

  /** Gives whether there is a new companion now. */
  async function create({ model, ...wish }: Wish): Promise<boolean> {
    const input = { ...wish, ...(model && !withoutModels && { model }) }
    const end = await creation.run(() => createAgent(input), { name: wish.name.trim() })
    if (!end?.ok) return false
    if (isShown()) onClose()
    return true
  }

  return {
    busy: creation.running,
    /** The one that is being made, perhaps since an earlier opening of the dialog. */
    making: creation.running ? creation.name : undefined,
    error: creation.error === null ? null : describeCreateError(creation.error),
    create,
    clearError: creation.forget,
  }
}

/** Why a companion couldn't be created, with what helps when it was the model. */
export function describeCreateError(message: string): string {
  if (!/unknown model/i.test(message)) return message
  const name = /unknown model:\s*(\S+)/i.exec(message)?.[1]
  return `${name ? `The model ${name}` : 'That model'} wasn't accepted when creating the agent. Leave the model on Default and pick it in the chat afterwards, or check its provider in Settings → Providers.`
}
