// A classification as a one-shot query of the agents' client: no persona, no memory, no tools.
import type { AgentClient } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { callService, servicePath } from '../../execution/account.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import type { Live } from '../../live/live.ts'
import type { ClassifierTransport } from './classifier.ts'

export const classifierTransport = ({ connection }: Live): ClassifierTransport => ({
  start({ name, model, system, prompt, parentAgentId, schema }) {
    // The connection is looked at when a check starts, not when the transport is made, so one
    // transport keeps working across reconnects.
    const client = connection.getConnection().status === 'ready' ? connection.client : null
    if (!client) throw new Error('Not connected.')
    const query = client.query({
      ...{ name, model, prompt, parentAgentId },
      systemPrompt: system,
      outputSchema: schema,
      // Should the model ask for a tool all the same, the request is denied and the run is
      // interrupted.
      canUseTool: async () => ({ behavior: 'deny', message: 'This classification cannot use tools.', interrupt: true }),
    })
    return { ...query, archive: archiveOn(client, connection.cloudLink) }
  },

  // "Not connected." is the error start() throws itself, so it is tested first. Any other text
  // without a match gives null, and classifyMessage then passes on the original error.
  unsupported(error) {
    const message = describeError(error)
    if (/not connected/i.test(message)) return 'Short-term memory needs a live connection before it can read anything.'
    return /not supported|unsupported|404|\bunknown (?:method|command)/i.test(message)
      ? 'This connection does not support the separate classification conversation short-term memory needs.'
      : null
  },
})

/** The client is closed with its connection. Ruror Oviva can still be told then, with the token of this moment. */
function archiveOn(client: AgentClient, link: CloudLink | null) {
  // Read while the check starts: after a change of account, link.token() could give the token of
  // an account that doesn't own this conversation.
  const token = link?.token() ?? ''
  const change = { archived: true }
  return (id: string) =>
    client.conversations.update(id, change).catch(failure => {
      // Without a cloud link there is no second way, so the client's own error goes on and the
      // outcome becomes 'failed'.
      if (!link) throw failure
      return callService({ ...link, token: () => token }, 'PATCH', servicePath`/v1/conversations/${id}`, {
        body: change,
      })
    })
}
