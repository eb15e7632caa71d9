// Work that takes minutes and goes on without its dialog. The store knows it, so that the screen finds it again, and the
// person hears of its end wherever they are. Of work that an earlier page began, the main process tells.
import type { LongWorkActions } from './actions.ts'
import { type ShownWork, workKey } from './long-work.ts'
import { refusalOf } from './request-failure.ts'
import type { StoreTools } from './store-tools.ts'

export function longWorkActions({ get, set }: StoreTools): LongWorkActions {
  /** It keeps the companion's name: by its end another account may be chosen. */
  const put = (work: ShownWork) =>
    set(({ longWork, agents }) => {
      const name = work.name ?? agents.find(({ id }) => id === work.agentId)?.name
      return { longWork: { ...longWork, [workKey(work)]: { ...work, ...(name && { name }) } } }
    })

  return {
    async runWork(about, ask) {
      const known = get().longWork[workKey(about)]
      if (known && !known.end) return null
      put({ ...about, progress: null })
      const end = await ask().then(
        value => ({ ok: true as const, value }),
        failure => {
          const { message: error, reason } = refusalOf(failure)
          return { ok: false as const, error, reason }
        },
      )
      put({ ...get().longWork[workKey(about)]!, end })
      return end
    },

    adoptWork(works) {
      for (const work of works) put({ progress: null, ...get().longWork[workKey(work)], ...work })
      const ended = works.filter(({ end }) => end)
      if (ended.length === 0 || get().connection?.status !== 'ready') return
      // It may have made a companion or, as a handover, chosen one. Nothing else tells of that.
      if (ended.some(({ request }) => request.endsWith('Handover'))) void get().followStoredSelection()
      else void get().refreshAgents()
    },

    workProgressed(request, progress) {
      for (const work of Object.values(get().longWork)) {
        if (work.request === request && !work.end) put({ ...work, progress })
      }
    },

    seeWork(key) {
      const work = get().longWork[key]
      if (work?.end && !work.isSeen) put({ ...work, isSeen: true })
    },

    forgetWork(key) {
      const { [key]: gone, ...others } = get().longWork
      if (gone?.end) set({ longWork: others })
    },
  }
}
