import { errorMessage } from './store-tools.ts'

/** What the main process said, without the words that the road to the window puts before it. */
export const requestFailure = (failure: unknown) =>
  errorMessage(failure).replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '')
