import { delimiter } from 'node:path'

/** The search path's variable: Windows writes its name in any case. */
export const pathVariable = (env: NodeJS.ProcessEnv) =>
  Object.keys(env).find(name => name.toUpperCase() === 'PATH') ?? 'PATH'

export const pathEntries = (env: NodeJS.ProcessEnv) => (env[pathVariable(env)] ?? '').split(delimiter).filter(Boolean)
