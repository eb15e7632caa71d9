// Ruror Oviva on this computer: the account service and its sign-in, small, with a state that lasts.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Api } from './api.ts'
import { serveSockets } from './computers/computer-sockets.ts'
import type { Activity } from './computers/runtime-status.ts'
import type { MoveFault } from './computers/teleports.ts'
import { type Fault, Faults } from './http/faults.ts'
import { listen } from './http/router.ts'
import type { Planted } from './planted.ts'
import type { Plan } from './providers/plan-usage.ts'
import { Accounts, DEFAULT_ACCOUNT } from './sign-in/accounts.ts'
import { type Decision, SignIn } from './sign-in/sign-in.ts'

export type CloudOptions = {
  /** Where the state is kept; without one it lives in a temporary folder until `close`. */
  folder?: string
  /** Port of the API; 0 lets the system pick one. */
  port?: number
  signInPort?: number
  /** Seconds until an access token expires. */
  expiresIn?: number
  now?: () => number
  /** Program and first arguments of the runtime that a sandbox runs; without one no sandbox comes online by itself. */
  sandboxCommand?: string[]
}

export type Cloud = Awaited<ReturnType<typeof startCloud>>

export async function startCloud(options: CloudOptions = {}) {
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), 'cloud-'))
  const now = options.now ?? Date.now
  const faults = new Faults()
  const accounts = new Accounts(join(folder, 'accounts.json'), options.expiresIn ?? 3600, now)
  const signIn = new SignIn(accounts, now)
  const service = new Api({
    accounts,
    folder,
    now,
    sandboxProgram: account =>
      options.sandboxCommand && {
        command: options.sandboxCommand,
        environment: () => ({ LETTA_BASE_URL: api.url, LETTA_API_KEY: accounts.createApiKey(account) }),
        ended: environment => accounts.revoke(environment.LETTA_API_KEY!),
      },
  })
  const web = await listen(signIn.routes, faults, options.signInPort ?? 0)
  const api = await listen(service.routes, faults, options.port ?? 0)
  const endSockets = serveSockets(api.server, incoming => service.accountOf(incoming))

  return {
    apiUrl: api.url,
    signInUrl: web.url,
    close: async () => {
      endSockets()
      await service.close()
      await Promise.all([api.close(), web.close()])
      if (!options.folder) rmSync(folder, { recursive: true, force: true })
    },
    /** Lets the next calls fail: `fail('POST /api/oauth/token', { status: 503 })`. Returns the end of the trouble. */
    fail: (calls: string, fault: Fault, times?: number) => faults.plan(calls, fault, times),
    /** Seconds until access tokens given out from now on expire. */
    setExpiresIn: (seconds: number) => {
      accounts.expiresIn = seconds
    },
    /** Whether a refresh gives a new refresh token and spends the old one (so from the start), or leaves it good. */
    setRotation: (rotates: boolean) => {
      accounts.rotates = rotates
    },
    createApiKey: (account?: string) => accounts.createApiKey(account),
    /** Ends an access token, an API key, or with a refresh token the whole sign-in. */
    revoke: (token: string) => accounts.revoke(token),
    /** Stands for person and browser: takes the address that the application opened, gives the one it is called back with. */
    authorize: (address: string, decision?: Decision) => signIn.redirect(new URL(address).searchParams, decision),
    /** Gives the account what nobody else can make: schedules, archival passages, tool servers. */
    plant: (planted: Partial<Planted>, account = DEFAULT_ACCOUNT) => service.account(account).planted.plant(planted),
    /** How much of a ChatGPT plan is used, and which credits there are. */
    setPlan: (provider: string, plan: Partial<Plan>, account = DEFAULT_ACCOUNT) =>
      service.account(account).planUsage.set(provider, plan),
    /** Lets moves fail or hang, until it is given null. */
    setMoveFault: (fault: MoveFault | null, account = DEFAULT_ACCOUNT) =>
      service.account(account).teleports.setFault(fault),
    /** Lists a computer with another version, such as one that is too old. */
    setComputerVersion: (deviceId: string, version: string, account = DEFAULT_ACCOUNT) =>
      service.account(account).computers.setVersion(deviceId, version),
    /** Ends a computer's connection, as a network does that is gone for a moment. */
    dropComputer: (deviceId: string, account = DEFAULT_ACCOUNT) => service.account(account).computers.drop(deviceId),
    /** Who runs a conversation, as if a runtime had reported it; null frees it. */
    setRuntimeStatus: (
      agent: string,
      conversation: string,
      activity: Partial<Activity> | null,
      account = DEFAULT_ACCOUNT,
    ) => service.account(account).runtimeStatus.set(agent, conversation, activity),
  }
}
