import { Spinner } from '../../ui/states/spinner.tsx'

/** Stands where something will be once it has been read. */
export const Waiting = () => (
  <div role="status" className="flex justify-center py-2 text-quiet">
    <Spinner />
    <span className="sr-only">Loading</span>
  </div>
)
