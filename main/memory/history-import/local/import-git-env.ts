import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { withoutGitRedirects } from '../../../runtime/child-environment.ts'
import { gitHooksHint } from '../../../runtime/git-hooks.ts'

/** The memory's own hooks run, unless they can't. `ownHome` is the runtime's home when that is the application's own. */
export function importGitEnv(ownHome: string | null): NodeJS.ProcessEnv {
  const env = withoutGitRedirects()
  if (!ownHome) return env
  const noHooksDir = join(ownHome, 'git-no-hooks')
  const hint = gitHooksHint(env, noHooksDir)
  if (Object.keys(hint).length > 0) mkdirSync(noHooksDir, { recursive: true })
  return { ...env, ...hint }
}
