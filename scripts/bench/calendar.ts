// What a large subscribed calendar costs: taking it in, and stepping through its months.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import ICAL from 'ical.js'
import type { Page } from 'playwright-core'
import { Application } from '../../e2e/fixture/application.ts'
import { tasksOf } from '../../e2e/fixture/page-trace.ts'
import { plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import { feedOf } from '../../main/schedules/feeds/feed.fixture.ts'
import { MAX_ICS_BYTES } from '../../main/schedules/feeds/feed-download.ts'
import { listenOnLoopback, loopbackCertificate } from '../../platform/loopback.fixture.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * The measurement builds one feed that just fits the size limit, serves it over TLS from this
 * computer and subscribes the application to it. Stepping through months without entries comes
 * first, since that reference can't be had once the feed is in. Then each round parses the same
 * text here and refreshes the subscription in the window, so that both times come from the same
 * stretch of the run. The months are stepped through again at the end, with the entries in place.
 */
const ROUNDS = 7
const ENTRIES = 5000
const MONTHS = 12
const DAY_MS = 86_400_000

/** Years of single events, oldest first, so that all are looked at: the last 5,000 lie in the year to come. */
function largeFeed(): string {
  // The seconds' fraction goes together with the Z behind it, so 2025-01-02T03:04:05.678Z becomes
  // 20250102T030405, a local time that the TZID beside it can apply to.
  const written = (moment: number) => new Date(moment).toISOString().replace(/[-:]|\..*/g, '')
  const event = (place: number) => {
    // Places count backwards in time, one every 1.752 hours: place 2500 starts in 182.5 days,
    // place 5000 starts now, and higher places lie in the past.
    const start = Date.now() + (365 * DAY_MS * (ENTRIES - place)) / ENTRIES
    const number = String(place).padStart(5, '0')
    return [
      `UID:${number}@calendar.example | DTSTAMP:20250101T000000Z | SUMMARY:Meeting ${number} | LOCATION:Room 4`,
      `DTSTART;TZID=Europe/Berlin:${written(start)} | DTEND;TZID=Europe/Berlin:${written(start + 1_800_000)}`,
      'DESCRIPTION:What was agreed\\, and what comes next. | STATUS:CONFIRMED',
    ].join(' | ')
  }
  const frame = feedOf([]).length
  // An event's share is what a feed with one event has beyond an empty one. Event 0 can stand for
  // the others because the number is padded to five digits, so they are all equally long. Rounding
  // down keeps the feed within the limit.
  const count = Math.floor((MAX_ICS_BYTES - frame) / (feedOf([event(0)]).length - frame))
  // The places run from count down to 1, which puts the oldest event first. Place 0 serves for
  // measuring the length alone.
  return feedOf(Array.from({ length: count }, (_, place) => event(count - place)))
}

export const measure: Measure = async () => {
  const feed = largeFeed()
  const body = Buffer.from(feed)
  const certificate = await loopbackCertificate()
  const host = await listenOnLoopback((_request, response) => response.end(body), certificate)
  // The certificate's path needs the application's folder, which is known only once the
  // application is made. So the object is handed over first and filled in before the start.
  const env = { NODE_EXTRA_CA_CERTS: '' }
  const application = new Application({ env })
  env.NODE_EXTRA_CA_CERTS = join(application.folder, 'feed.pem')
  writeFileSync(env.NODE_EXTRA_CA_CERTS, certificate.cert)
  plantCompanion(application)
  try {
    await application.start()
    const { page, controls } = application
    await controls.send({ command: 'storage', mode: 'keyring' })
    await page.getByRole('button', { name: 'Calendar', exact: true }).click()
    await page.getByRole('radio', { name: 'Month' }).click()
    const empty = await stepThroughMonths(page)

    const { id, count, error } = await page.evaluate(url => bridge.addCalendarSubscription('Work', url), host.url)
    // With another number of entries the later figures would be about a different calendar than
    // they say.
    if (count !== ENTRIES) throw new Error(`The feed gave ${count} entries. ${error ?? ''}`)
    const parsed: number[] = []
    const refreshes: Awaited<ReturnType<typeof refresh>>[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const began = performance.now()
      ICAL.parse(feed)
      parsed.push(performance.now() - began)
      refreshes.push(await refresh(page, id))
    }
    // Both figures about the feed show this reference, but only the first is held to a multiple of
    // it. The second has a fixed limit of 100 ms.
    const reference = { what: 'ICAL.parse of it', ms: median(parsed) }
    return [
      {
        what: 'a feed of 5 MiB until it is stored, its download from this computer included',
        ms: median(refreshes.map(({ ms }) => ms)),
        reference,
        goal: { timesReference: 4 },
      },
      {
        what: "the main process's slowest answer meanwhile",
        ms: Math.max(...refreshes.map(({ slowest }) => slowest)),
        reference,
        goal: { ms: 100 },
      },
      {
        what: `the longest task while stepping through months with ${ENTRIES} entries`,
        ms: await stepThroughMonths(page),
        reference: { what: 'through empty months', ms: empty },
        goal: { ms: 50 },
      },
    ]
  } finally {
    await application.end()
    host.close()
  }
}

/** The page keeps asking for something small while it waits. */
function refresh(page: Page, id: string) {
  // This function runs in the window, so it can use nothing from this module but the id passed to
  // it, and all its times come from the window's clock.
  return page.evaluate(async id => {
    const began = performance.now()
    let ms = 0
    let slowest = 0
    // It isn't awaited yet, so that the questions below run beside it. Setting the time in finally
    // matters: after a failed refresh it would otherwise stay 0 and the loop would never end.
    const refreshed = bridge.refreshCalendarSubscription(id).finally(() => {
      ms = performance.now() - began
    })
    while (ms === 0) {
      const asked = performance.now()
      await bridge.getUpdateReady()
      // The time of a question spans the whole way to the main process and back. The pause of 5 ms
      // after it isn't counted.
      slowest = Math.max(slowest, performance.now() - asked)
      await new Promise(resolve => setTimeout(resolve, 5))
    }
    // A rejected refresh comes out here. One that ended with an error kept on the subscription is
    // caught by the check below.
    await refreshed
    const [subscription] = await bridge.listCalendarSubscriptions()
    if (subscription?.error) throw new Error(subscription.error)
    return { ms, slowest }
  }, id)
}

/** The longest task of the page, in processor time. */
async function stepThroughMonths(page: Page): Promise<number> {
  // Going back to today makes both walks pass the same twelve months, the ones that the feed's
  // coming entries lie in.
  await page.getByRole('button', { name: 'Today', exact: true }).click()
  // The place is looked up once for all clicks, so the button has to stay where it is while the
  // months change.
  const { x, y } = (await page.getByRole('button', { name: 'Next month' }).boundingBox())!
  async function step() {
    for (let month = 0; month < MONTHS; month++) {
      // Without looking for the button, which would be work for the page too.
      await page.mouse.click(x + 10, y + 10)
      await sleep(250)
    }
  }
  return Math.max(...(await tasksOf(page, step, 'click')).map(({ ms }) => ms))
}
