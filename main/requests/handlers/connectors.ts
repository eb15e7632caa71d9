/*
 * Serves requests about connectors, mostly by putting the service's own functions into the table.
 * Those are called without the service as their `this`, so they must not depend on it. Signing in
 * has steps of its own here, because it has to keep clear of a recovery.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { connectorRequests } from '../../../bridge/requests/connectors.ts'
import type { Services } from '../services.ts'

export const connectorHandlers = ({ connectors, live, recovery }: Services) =>
  ({
    listConnectors: connectors.listConnectors,
    saveConnector: connectors.saveConnector,
    testConnectorInput: connectors.testConnectorInput,
    testConnector: connectors.testConnector,
    removeConnector: connectors.removeConnector,
    async signInConnector(connectorId) {
      recovery.assertRecoveryIdle()
      // The check above covers the start alone. Handing it on lets the service repeat it while the
      // sign-in is under way.
      await connectors.signInConnector(connectorId, () => recovery.assertRecoveryIdle())
      // A sign-in that fails has thrown by now, so nothing is announced for it.
      live.emit({ type: 'connector.signedIn', connectorId })
    },
    signOutConnector: connectors.signOutConnector,
    setConnectorAgents: connectors.setConnectorAgents,
    setConnectorTools: connectors.setConnectorTools,
    setLettaToolAttached: connectors.setLettaToolAttached,
    addConnectorsFromJson: connectors.addConnectorsFromJson,
    listConnectorImports: connectors.listImports,
    importConnectors: connectors.importConnectors,
    listConnectorVoices: connectors.listConnectorVoices,
    setConnectorVoice: connectors.setConnectorVoice,
    setConnectorVoiceModel: connectors.setConnectorVoiceModel,
  }) satisfies Handlers<typeof connectorRequests>
