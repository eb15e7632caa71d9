import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { accountOpener, type CloudAccess } from './cloud-api.ts'
import { CloudProviders } from './cloud-providers.ts'
import { Models } from './models.ts'
import { ProviderSignIns } from './provider-sign-ins.ts'
import { Providers } from './providers.ts'

interface Needs {
  live: ChatRuntime
  program: LettaProgram
  cloudAccess: CloudAccess
}

export function createProviders({ live, program, cloudAccess }: Needs) {
  const providers = new Providers(live, new CloudProviders(accountOpener(cloudAccess, live.clock)))
  const providerSignIns = new ProviderSignIns({ live, program, providers, cloudAccess })
  return {
    providers,
    models: new Models(live, providers, cloudAccess),
    providerSignIns,
    atQuit: {
      cancel: [() => providerSignIns.cancelAllProviderSignIns()],
      close: [() => providerSignIns.whenEnded()],
      reopen: [() => providerSignIns.reopen()],
    },
  }
}
