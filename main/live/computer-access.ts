// This computer as a place where Ruror Oviva may run turns: under which name, and whether at all.

import { readFile } from 'node:fs/promises'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { createRestClient } from '#letta-client'
import { describeError } from '../../bridge/describe-error.ts'
import type { Settings } from '../settings/settings-store.ts'
import type { CloudLink } from './cloud-link.ts'
import type { ComputerIdentity, HigherRooms } from './higher-rooms.ts'

const LISTING_LIMIT_MS = 15_000
const KNOWN_COMPUTERS = 100

export class ComputerAccess {
  readonly #settings: Settings
  readonly #home: string
  readonly #setComputerListener: HigherRooms['setComputerListener']
  #link: CloudLink | null = null
  #applying = 0

  constructor(settings: Settings, setComputerListener: HigherRooms['setComputerListener'], home = homedir()) {
    this.#settings = settings
    this.#setComputerListener = setComputerListener
    this.#home = home
  }

  setCloudLink(next: CloudLink | null): void {
    this.#link = next
    void this.applyComputerAccess()
  }

  /** Brings the link and the settings into effect. */
  async applyComputerAccess(): Promise<void> {
    const application = ++this.#applying
    const link = this.#link
    if (!link || !this.#settings.getSettings().reachableComputer) {
      this.#setComputerListener(null, false, null)
      return
    }
    const identity = await this.#identity(link)
    if (application === this.#applying && link === this.#link) {
      this.#setComputerListener(link.backend, true, identity)
    }
  }

  async #identity(link: CloudLink): Promise<ComputerIdentity> {
    const { computerName, connectionRevision: account } = this.#settings.getSettings()
    const deviceId = (await readDeviceId(this.#home)) ?? this.ownDeviceId()
    const name = computerName.trim() || (deviceId && (await knownName(link, deviceId))) || hostname()
    return { name, deviceId, account }
  }

  /** An id that can't be kept would register a further computer at every start. */
  ownDeviceId(): string | null {
    try {
      return this.#settings.ownDeviceId()
    } catch (error) {
      console.warn(`[computer] its id could not be saved: ${describeError(error)}`)
      return null
    }
  }
}

/** The id that the person's own Letta gave this computer: with it the account knows the computer again. */
async function readDeviceId(home: string): Promise<string | null> {
  try {
    const { deviceId } = JSON.parse(await readFile(join(home, '.letta', 'settings.json'), 'utf8'))
    return typeof deviceId === 'string' && /^[\w:-]{8,80}$/.test(deviceId) ? deviceId : null
  } catch {
    return null
  }
}

/** The name under which the account last saw this device; empty when it doesn't say. */
async function knownName(link: CloudLink, deviceId: string): Promise<string> {
  try {
    const service = createRestClient({
      apiKey: link.token(),
      baseUrl: link.baseUrl,
      maxRetries: 1,
      timeoutMs: LISTING_LIMIT_MS,
    })
    const { connections } = await service.environments.list({ limit: KNOWN_COMPUTERS })
    const named = connections.filter(computer => computer.deviceId === deviceId && computer.connectionName)
    named.sort((a, b) => (b.lastSeenAt ?? 0) - (a.lastSeenAt ?? 0))
    return named[0]?.connectionName ?? ''
  } catch {
    return ''
  }
}
