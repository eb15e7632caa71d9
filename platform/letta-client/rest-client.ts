import type { RestClient, RestClientOptions } from './contract.ts'

export function restClient(options: RestClientOptions): RestClient {
  throw new Error(`No REST client for ${options.baseUrl} yet.`)
}
