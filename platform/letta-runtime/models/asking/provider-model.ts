// A model of a provider, as a turn sees it. The library that asks it is loaded with the first question.
import { unlessAborted } from '../../../../ground/unless-aborted.ts'
import { isNearby } from '../connections/endpoint.ts'
import { WHERE_TO_RAISE } from '../listing/local-servers.ts'
import type { ModelList } from '../listing/model-list.ts'
import { type Model, titleOf } from '../model.ts'

/** `givesWay`: nobody waits for its answers. */
export function providerModel(list: ModelList, name: string, givesWay = false): Model {
  const { endpoint, known, line } = list
  const isHome = isNearby(endpoint.address)
  /** Only the programs that load models themselves change between them. */
  const place = () => (list.server ? name : '')
  return {
    handle: `${endpoint.name}/${name}`,
    // For an answer that breaks off; a whole one says through which interface it came.
    api: 'openai-completions',
    provider: endpoint.name,
    name,
    title: titleOf(name),
    get contextWindow() {
      return known.window(name)
    },
    limits: {
      async prepare(signal, loads) {
        const prepare = (signal: AbortSignal) => unlessAborted(list.prepare(name, signal, loads), signal)
        if (givesWay) return await line.behind(place(), prepare, signal)
        const leave = line.enter(place())
        await prepare(signal).finally(leave)
      },
      get loadsFirst() {
        return known.listed(name).isLoaded === false
      },
      get isTaken() {
        return line.isTaken(place())
      },
      get takesTools() {
        return (known.lessons(name).tools ?? known.listed(name).tools) !== false
      },
      get cutsInSilence() {
        return list.runByOllama.has(name)
      },
      dropsThoughts: isHome,
      takesDigitsSingly: isHome,
      get remedy() {
        const raise = list.server ? WHERE_TO_RAISE[list.server] : 'raise the context size in the server’s settings'
        return endpoint.vendor ? 'choose a larger model' : `${raise}, or choose a larger model`
      },
    },
    get unhurried() {
      return isHome ? providerModel(list, name, true) : undefined
    },
    async *answer(request) {
      const { ask } = await import('./ask.ts')
      if (givesWay) {
        const whole = (signal: AbortSignal) => Array.fromAsync(ask(list, name, { ...request, signal }))
        return yield* await line.behind(place(), whole, request.signal)
      }
      // Its server may have room for one model, and would end another's answer to load this one.
      if (known.listed(name).isLoaded === false) await line.afterOthers(place(), request.signal)
      const leave = line.enter(place())
      try {
        yield* ask(list, name, request)
      } finally {
        leave()
      }
    },
  }
}
