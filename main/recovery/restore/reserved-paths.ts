// What a restore never takes from a backup into a copy: the control files of repositories, programs, and the places of
// recovery's own records.

/** In a copy's memory, where a restore says what it did. */
export const RECOVERY_ARCHIVES = 'recovery-archives'
export const RECOVERY_CAPSULE_ROOT = 'recovery-capsule'
/** In a copy's memory, for Agent Files that its destination can't import. */
export const AGENT_FILE_ARCHIVES = 'agent-file-archives'

const RESERVED = new Set(['.git', '.hg', '.svn', '.letta', 'scripts', RECOVERY_ARCHIVES, RECOVERY_CAPSULE_ROOT])

export const inertFile = (path: string) => !path.split('/').some(part => RESERVED.has(part.toLowerCase()))
