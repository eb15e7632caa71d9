import type { RuntimeStartOptions } from '../runtime/runtime-process.ts'

/** What a further Letta program needs to work with the same agents as the runtime. */
export type RuntimeBackend = Pick<RuntimeStartOptions, 'env' | 'credentials'>

/**
 * The way to Ruror Oviva of one connection. A new connection has a new one: compared by identity, it shows whether the
 * account may have changed meanwhile.
 */
export interface CloudLink {
  readonly baseUrl: string
  readonly backend: RuntimeBackend
  /** The token to use now, renewed as the sign-in is; empty when there is none. */
  token(): string
}
