import type { DeviceStatus } from '#letta-client'
import type { ModCommand } from '../../bridge/requests/commands.ts'

export interface AdvertisedCommands {
  /** The runtime's own. */
  supported: string[]
  mods: ModCommand[]
}

const COMMAND_ID = /^[a-z0-9][a-z0-9-]{0,63}$/

/** The commands that the runtime offers in a chat. Mods name theirs, so nothing about them can be counted on. */
export function readAdvertisedCommands(status: DeviceStatus): AdvertisedCommands {
  const { supported_commands: supported, mod_commands: mods } = status as Record<string, unknown>
  const known = new Map<string, ModCommand>()
  for (const item of Array.isArray(mods) ? mods : []) {
    const { id, description, args } = (item ?? {}) as Record<string, unknown>
    if (typeof id !== 'string' || !COMMAND_ID.test(id) || known.has(id)) continue
    known.set(id, {
      id,
      description: typeof description === 'string' ? description.slice(0, 500) : '',
      argument: (typeof args === 'string' && args.trim().slice(0, 100)) || null,
    })
  }
  return {
    supported: Array.isArray(supported) ? supported.filter(item => typeof item === 'string') : [],
    mods: [...known.values()].sort((one, other) => one.id.localeCompare(other.id)),
  }
}
