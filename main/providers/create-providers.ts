import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { accountOpener, type CloudAccess } from './cloud-api.ts'
import { CloudProviders } from './cloud-providers.ts'
import { Models } from './models.ts'
import { ProviderSignIns } from './provider-sign-ins.ts'
import { Providers } from './providers.ts'

/** All of this room, made to work together. */
export function createProviders(live: ChatRuntime, program: LettaProgram, cloudAccess: CloudAccess) {
  const providers = new Providers(live, new CloudProviders(accountOpener(cloudAccess, live.clock)))
  return {
    providers,
    models: new Models(live, providers, cloudAccess),
    providerSignIns: new ProviderSignIns({ live, program, providers, cloudAccess }),
  }
}
