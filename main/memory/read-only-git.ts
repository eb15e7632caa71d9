// How git reads a memory. A companion writes into that repository, so nothing in it, and nothing of the person's own git
// settings, may make git run a program, change something or reach out.
import { MEMORY_GIT } from '../../ground/programs/memory-git.ts'

/** Before the command. */
export const READ_ONLY_GIT_SETTINGS = [
  ...MEMORY_GIT,
  ...['core.alternateRefsCommand=', 'gc.auto=0', 'protocol.allow=never'].flatMap(setting => ['-c', setting]),
]

/** The whole environment of such a command. */
export function readOnlyGitEnv({ PATH, SystemRoot, WINDIR } = process.env): NodeJS.ProcessEnv {
  return {
    ...(PATH !== undefined && { PATH }),
    ...(SystemRoot !== undefined && { SystemRoot }),
    ...(WINDIR !== undefined && { WINDIR }),
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_SYSTEM: '/dev/null',
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_TERMINAL_PROMPT: '0',
    GIT_ATTR_NOSYSTEM: '1',
    GIT_NO_REPLACE_OBJECTS: '1',
    GIT_NO_LAZY_FETCH: '1',
    GIT_ALLOW_PROTOCOL: '',
    LC_ALL: 'C',
  }
}
