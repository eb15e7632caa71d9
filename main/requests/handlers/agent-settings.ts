/*
 * Serves a companion's toolset, dream settings and secrets. Nothing is kept here: each request
 * passes the runtime's control channel and its own arguments to a function that does the work. One
 * table covers two request families, which the type check joins.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { agentSecretRequests } from '../../../bridge/requests/agent-secrets.ts'
import type { agentSettingsRequests } from '../../../bridge/requests/agent-settings.ts'
import { listSecretNames, removeSecret, setSecret } from '../../companions/agent-secrets.ts'
import { getDreamSettings, setDreamSettings } from '../../companions/dreaming.ts'
import { getToolset, setToolset } from '../../companions/toolset.ts'
import type { Services } from '../services.ts'

/** What the runtime keeps for each companion. */
export const agentSettingsHandlers = ({ live: { control }, conversations }: Services) =>
  ({
    getToolset: agentId => getToolset(control, agentId),
    // The toolset is changed per conversation, so setToolset also gets a way to list the
    // companion's conversations. Without it, chats that already exist would keep their old tools.
    setToolset: (agentId, preference) =>
      setToolset(control, agentId, preference, id => conversations.listConversations(id)),
    getDreamSettings: agentId => getDreamSettings(control, agentId),
    setDreamSettings: (agentId, settings) => setDreamSettings(control, agentId, settings),
    listSecretNames: agentId => listSecretNames(control, agentId),
    // A name that isn't allowed throws straight from this call, before any promise is returned.
    setSecret: (agentId, name, value) => setSecret(control, agentId, name, value),
    removeSecret: (agentId, name) => removeSecret(control, agentId, name),
  }) satisfies Handlers<typeof agentSettingsRequests & typeof agentSecretRequests>
