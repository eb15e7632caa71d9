/*
 * Serves requests about model providers, provider sign-ins and plan usage. Most go straight to
 * their service. Listing models and connecting a provider also try to supply companions with a
 * model, and a failure of that extra step is logged, so the caller still gets the listing or the
 * connection.
 */
import { describeError } from '../../../bridge/describe-error.ts'
import type { Handlers } from '../../../bridge/request.ts'
import type { providerRequests } from '../../../bridge/requests/providers.ts'
import { adoptConnectedModels, awaitFirstModel } from '../../companions/local-models.ts'
import type { Services } from '../services.ts'

export const providerHandlers = ({
  live,
  recovery,
  fences,
  providers,
  models,
  providerSignIns,
  planUsage,
  planResets,
}: Services) =>
  ({
    async listModels(refresh?: boolean) {
      // Read before the wait, to notice a runtime that changes during it: with 4 before and 5
      // after, the models are returned but no companion is given one.
      const generation = live.control.controlGeneration()
      const listed = await models.listModels(refresh === true)
      // The companions of another runtime can't think with these models.
      if (live.control.controlGeneration() !== generation) return listed
      // Reading needs no lock, but this gives companions a model, and is left out while a recovery copy is being made.
      const mayChange = (agentId: string) => !fences.isFenced(agentId) && !fences.isAgentRecoveryFenced(agentId)
      // The fences are passed as a function, so they are read when adoption asks about a
      // companion, not when the listing began. The catch covers a refusal by the gate as well as a
      // failed adoption.
      await recovery
        .withRecoveryMutation(() => adoptConnectedModels(live, listed, mayChange))
        .catch(error => console.warn(`[agents] ${describeError(error)}`))
      return listed
    },
    listProviders: () => providers.listProviders(),
    async connectProvider(input) {
      const connected = await providers.connectProvider(input)
      // The provider is connected by now, so an error here must not make the request fail. The
      // answer does wait for this step.
      await awaitFirstModel(live).catch(error => console.warn(`[agents] ${describeError(error)}`))
      return connected
    },
    disconnectProvider: input => providers.disconnectProvider(input),
    getGptUsage: (refresh?: boolean) => planUsage.getGptUsage(refresh === true),
    useGptReset: request => planResets.useGptReset(request),
    startProviderSignIn: providerId => providerSignIns.startProviderSignIn(providerId),
    answerProviderSignIn: (sessionId, text) => providerSignIns.answerProviderSignIn(sessionId, text),
    cancelProviderSignIn: sessionId => providerSignIns.cancelProviderSignIn(sessionId),
  }) satisfies Handlers<typeof providerRequests>
