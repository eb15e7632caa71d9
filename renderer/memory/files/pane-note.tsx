// What stands in the middle of a pane in place of a text.
import { Spinner } from '../../ui/states/spinner.tsx'

export const IMAGE_NOTE = 'This is an image file. It cannot be shown here.'

export const PaneNote = ({ children }: { children: string }) => (
  <p className="grid flex-1 place-items-center p-8 text-center text-quiet">{children}</p>
)

export const Waiting = () => (
  <div role="status" aria-label="Loading" className="grid flex-1 place-items-center p-4 text-hint">
    <Spinner size={20} />
  </div>
)
