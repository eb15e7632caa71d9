import type { Handlers } from '../../../bridge/request.ts'
import type { lookRequests } from '../../../bridge/requests/looks.ts'
import { looksChanged } from '../serve.ts'
import type { Services } from '../services.ts'

/** Every window hears of a change, the one that asked for it as well. */
export const lookHandlers = ({ looks }: Services) =>
  ({
    getLooks: () => looks.getLooks(),
    setLookImage: (target, use, dataUrl) => looksChanged(looks.setLookImage(target, use, dataUrl)),
    clearLookImage: (target, use) => looksChanged(looks.clearLookImage(target, use)),
    setLookStyle: (agentId, style) => looksChanged(looks.setLookStyle(agentId, style)),
  }) satisfies Handlers<typeof lookRequests>
