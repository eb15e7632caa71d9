// What one request of the page costs, beside what the page can ask of the browser's own process.
import { Application } from '../../e2e/fixture/application.ts'
import type { Measure } from '../bench.ts'

export const measure: Measure = async () => {
  const application = new Application()
  try {
    await application.start()
    const { request, question } = await application.page.evaluate(async () => {
      // The page's clock is too coarse for a single one.
      const medianOf = async (once: () => Promise<unknown>, together: number) => {
        const times: number[] = []
        for (let batch = 0; batch < 120; batch++) {
          const began = performance.now()
          for (let round = 0; round < together; round++) await once()
          times.push((performance.now() - began) / together)
        }
        return times.slice(20).sort((a, b) => a - b)[50]!
      }
      return {
        request: await medianOf(() => bridge.getAppVersion(), 10),
        question: await medianOf(() => navigator.permissions.query({ name: 'notifications' }), 10),
      }
    })
    return [
      {
        what: 'one request to the main process and back',
        ms: request,
        reference: { what: "a question to the browser's own process", ms: question },
        goal: { ms: 1 },
      },
    ]
  } finally {
    await application.end()
  }
}
