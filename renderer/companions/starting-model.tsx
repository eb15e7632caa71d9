/*
 * Shows a picker for the model, or, while the store says that a provider is needed, a card that
 * leads to the provider settings. The parent holds the choice: value comes in and onChange carries
 * a pick out.
 */
import { needsProvider } from '../store/needs-provider.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { ModelPicker } from '../ui/forms/model-picker.tsx'
import { Card } from '../ui/layout/card.tsx'

interface StartingModelProps {
  value: string | null
  onChange: (model: string) => void
  placement: 'top' | 'bottom'
  /** What can be done without a model, said while there is none. */
  meanwhile: string
  onClose: () => void
}

/** The model that a new companion begins with, or the way to the first one. */
export function StartingModel({ value, onChange, placement, meanwhile, onClose }: StartingModelProps) {
  const models = useAppStore(state => state.models)
  const openSettings = useAppStore(state => state.openSettings)
  // This hook runs on each render, before either return, so the order of hooks stays the same
  // whichever branch is drawn.
  if (useAppStore(needsProvider))
    return (
      <Card className="items-start leading-normal">
        <p className="font-medium">No model connected yet. That's fine.</p>
        <p className="text-quiet">{meanwhile}</p>
        <Button
          small
          onClick={() => {
            // The owner is told to close before the settings open. onChange isn't called on this
            // path, so the model stays as it was.
            onClose()
            openSettings('providers')
          }}
        >
          Connect a model first
        </Button>
      </Card>
    )
  return (
    <div className="flex flex-col gap-1.5">
      <span aria-hidden className="font-medium">
        Model
      </span>
      <ModelPicker value={value} models={models} onChange={onChange} placement={placement} />
      <p className="text-quiet text-sm">You can switch models per chat later.</p>
    </div>
  )
}
