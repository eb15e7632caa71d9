/*
 * Being async, it rejects with the address instead of throwing directly.
 */
import type { AppServerClient, AppServerOptions } from './contract.ts'

export async function appServerClient(options: AppServerOptions): Promise<AppServerClient> {
  throw new Error(`No app-server client for ${options.url} yet.`)
}
