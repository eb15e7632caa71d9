import { createContext, Script } from 'node:vm'

const context = createContext({ work: undefined })
const call = new Script('work()')

/** Fails when the work takes longer. Only a script can be stopped in the midst of a loop that never ends. */
export function withinTime<Result>(ms: number, work: () => Result): Result {
  context.work = work
  return call.runInContext(context, { timeout: ms })
}
