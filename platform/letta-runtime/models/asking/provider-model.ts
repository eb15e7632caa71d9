// A model of a provider, as a turn sees it. The library that asks it is loaded with the first question.
import { unlessAborted } from '../../../../ground/unless-aborted.ts'
import { WHERE_TO_RAISE } from '../listing/local-servers.ts'
import type { ModelList } from '../listing/model-list.ts'
import type { Model } from '../model.ts'

export function providerModel(list: ModelList, name: string): Model {
  const { endpoint, known } = list
  return {
    handle: `${endpoint.name}/${name}`,
    // For an answer that breaks off; a whole one says through which interface it came.
    api: 'openai-completions',
    provider: endpoint.name,
    name,
    get contextWindow() {
      return known.window(name)
    },
    limits: {
      prepare: signal => unlessAborted(list.prepare(name, signal), signal),
      get takesTools() {
        return (known.lessons(name).tools ?? known.listed(name).tools) !== false
      },
      get cutsInSilence() {
        return list.runByOllama.has(name)
      },
      get remedy() {
        const raise = list.server ? WHERE_TO_RAISE[list.server] : 'raise the context size in the server’s settings'
        return endpoint.vendor ? 'choose a larger model' : `${raise}, or choose a larger model`
      },
    },
    async *answer(request) {
      const { ask } = await import('./ask.ts')
      yield* ask(list, name, request)
    },
  }
}
