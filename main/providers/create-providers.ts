/*
 * Builds the objects that deal with model providers and wires them to each other. Cloud providers,
 * usage, models and sign-ins all get the same `cloudAccess`, and a change of connection is passed
 * on to the usage readings and the cloud usage. The result also carries the steps for quitting,
 * which concern only the sign-ins.
 */
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { userDataPath } from '../system/user-data.ts'
import { accountOpener, type CloudAccess } from './cloud-api.ts'
import { CloudProviders } from './cloud-providers.ts'
import { Models } from './models.ts'
import { CloudUsage } from './plan-usage/cloud-usage.ts'
import { PlanResets } from './plan-usage/plan-resets.ts'
import { PlanUsage } from './plan-usage/plan-usage.ts'
import { UsageReadings } from './plan-usage/usage-readings.ts'
import { ProviderSignIns } from './provider-sign-ins.ts'
import { Providers } from './providers.ts'

interface Needs {
  live: Live
  program: LettaProgram
  cloudAccess: CloudAccess
}

export function createProviders(
  { live, program, cloudAccess }: Needs,
  readingsPath = userDataPath('gpt-usage-readings.json'),
) {
  const readings = new UsageReadings(readingsPath)
  const cloud = new CloudUsage(cloudAccess, live.clock)
  const providers = new Providers(live, new CloudProviders(accountOpener(cloudAccess, live.clock)), (id, name) => {
    readings.noteProviderConnectionChange(id, name)
    // The next plan under the same name may be somebody else's.
    cloud.forgetCloudUsage()
  })
  // `PlanUsage` and `PlanResets` share this object, and with it the same `cloud` and `readings`
  // that the callback above updates; separate instances would miss those changes.
  const plan = { live, providers, cloud, readings }
  const planUsage = new PlanUsage(plan)
  const providerSignIns = new ProviderSignIns({ live, program, providers, cloudAccess })
  return {
    providers,
    models: new Models(live, providers, cloudAccess),
    providerSignIns,
    planUsage,
    planResets: new PlanResets(plan, planUsage),
    atQuit: {
      cancel: [() => providerSignIns.cancelAllProviderSignIns()],
      close: [() => providerSignIns.whenEnded()],
      reopen: [() => providerSignIns.reopen()],
    },
  }
}
