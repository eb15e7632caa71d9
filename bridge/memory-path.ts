const ABSOLUTE = /^(?:[A-Za-z]:)?[\\/]/
/** Git's own folder, also by the other names under which Windows finds it. */
const REPOSITORY = /^(?:\.git|git~1)[ .]*(?::|$)/i

/** Why a path can't name a file of a companion's memory; undefined when it can. */
export function memoryPathProblem(path: string): string | undefined {
  const parts = path.split(/[\\/]/)
  if (ABSOLUTE.test(path)) return 'Memory paths must be relative.'
  if (parts.includes('..')) return "Memory paths cannot contain '..'."
  // What is written there can change what git runs.
  if (parts.some(part => REPOSITORY.test(part))) return "Memory paths cannot contain '.git'."
  return undefined
}
