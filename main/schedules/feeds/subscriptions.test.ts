/*
 * Runs subscriptions from adding a link to refreshing and removing it, over real HTTPS requests to
 * a server on the loopback address. The setup adds one calendar and hands back the objects around
 * it, so a test steers it from outside: it swaps the server's answer, advances the clock or
 * changes the state of the keyring. What counts is then read from the list of subscriptions, the
 * titles in the calendar and the number of saves. Tests of overlapping work hold responses back in
 * a `waiting` array and release them in a chosen order.
 */
import { readFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { setDefaultCACertificates } from 'node:tls'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { loopbackCertificate, serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { calendarFixture } from '../calendar.fixture.ts'
import { feedOf } from './feed.fixture.ts'
import { MAX_ICS_BYTES } from './feed-download.ts'
import { Subscriptions } from './subscriptions.ts'

/**
 * This has to be done before the first request, or the TLS handshake with the loopback server
 * fails. It replaces the default authorities for the whole process.
 */
const certificate = await loopbackCertificate()
setDefaultCACertificates([certificate.cert])
/**
 * The date is fixed, so it's only listed while the clock's time is less than 30 days after it and
 * less than 400 days before it.
 */
const FEED = feedOf(['UID:a | SUMMARY:Standup | DTSTART:20261015T080000Z'])

async function subscribed() {
  const fixture = calendarFixture()
  const { settings, keyring } = settingsFixture()
  // The server looks up `answer` on this object at each request, so a test can replace it while
  // the server runs.
  const host: { answer: RequestListener } = {
    answer: ({ headers }, response) =>
      headers['if-none-match'] === '"1"'
        ? response.writeHead(304).end()
        : response.writeHead(200, { ETag: '"1"' }).end(FEED),
  }
  const { url } = await serveOnLoopback((request, response) => host.answer(request, response), certificate)
  const subscriptions = new Subscriptions(fixture.file, settings, fixture.clock)
  // The upper-case scheme, the space before the link and the blank name are deliberate: adding has
  // to cope with all three, and the name becomes the host.
  const link = `${url.replace('https', 'WEBCAL')}/s3cret.ics`
  const added = await subscriptions.addSubscription(' ', ` ${link}`)
  return { ...fixture, subscriptions, host, keyring, link, added, view: () => subscriptions.listSubscriptions()[0] }
}

test('a link is kept sealed, its events are listed, and an unchanged calendar is not fetched again', async () => {
  const { subscriptions, added, titles, path, clock, view, host, written } = await subscribed()
  expect(added).toMatchObject({ name: '127.0.0.1', status: 'ok', count: 1 })
  expect(readFileSync(path, 'utf8') + JSON.stringify(added)).not.toContain('s3cret')
  // One millisecond more than three hours, the least that has to count as stale here.
  clock.advance(3 * 3_600_000 + 1)
  expect(view()?.status).toBe('stale')
  const { answer } = host
  const statuses: number[] = []
  // The first answer runs before the status is noted, since it's what sets the code.
  host.answer = (request, response) => {
    answer(request, response)
    statuses.push(response.statusCode)
  }
  await subscriptions.refreshAllSubscriptions()
  expect([statuses, titles(), view()?.status]).toEqual([[304], ['Standup'], 'ok'])
  // Its dates of a year later are still to be found.
  clock.advance(7 * 24 * 3_600_000)
  // The server sends 304 whenever it gets the tag "1", so a 200 shows that the request went out
  // without it.
  await subscriptions.refreshAllSubscriptions()
  expect(statuses).toEqual([304, 200])

  // This answer has no ETag. Keeping the old one would tie the tag to contents that are no longer
  // held.
  host.answer = (_request, response) => response.end(feedOf([]))
  await subscriptions.refreshSubscription(added.id)
  expect(titles()).toEqual([])
  expect(written().subscriptions[0]).not.toHaveProperty('etag')
})

test('each failure is told in its own words, and the last good copy stays', async () => {
  const { subscriptions, added, titles, view, host, keyring, file } = await subscribed()
  const failures: [RequestListener, string][] = [
    [(_, response) => response.writeHead(404).end(), "That calendar link wasn't found. It may have been reset."],
    [(_, response) => response.writeHead(503).end(), 'The calendar server answered 503.'],
    [
      (_, response) => response.writeHead(302, { Location: 'http://example.org/s3cret' }).end(),
      'The calendar link: Only https addresses are downloaded.',
    ],
    [
      ({ url }, response) => response.writeHead(302, { Location: url }).end(),
      'The calendar link: The address redirected too many times.',
    ],
    [(_, response) => response.end(FEED.padEnd(MAX_ICS_BYTES + 1)), 'That calendar is too big to import.'],
    [(_, response) => response.end('<html>Sign in</html>'), "That link isn't an iCal calendar."],
    [({ socket }) => socket.destroy(), "The calendar server couldn't be reached."],
  ]
  // Only `status` and `error` may differ from what was first added, so the count has to survive
  // each failure.
  for (const [answer, error] of failures) {
    host.answer = answer
    await subscriptions.refreshSubscription(added.id)
    expect(view()).toEqual({ ...added, status: 'error', error })
  }
  // The server still cuts the connection, as in the last row above: failing again in the same way
  // writes nothing.
  const save = vi.spyOn(file, 'save')
  await subscriptions.refreshUnreached()
  expect(save).not.toHaveBeenCalled()
  host.answer = (_, response) => response.end(FEED)
  // The first round succeeds and saves. The second finds nothing unreached, so the count of saves
  // stays at one.
  for (let round = 0; round < 2; round++) await subscriptions.refreshUnreached()
  expect(view()).toMatchObject({ status: 'ok' })
  expect(save).toHaveBeenCalledOnce()
  keyring.state = 'locked'
  await subscriptions.refreshSubscription(added.id)
  expect(view()?.error).toBe("The saved link can't be read on this computer. Add it again.")
  expect(titles()).toEqual(['Standup'])
})

test('what cannot be a private link, or cannot be sealed, is not stored', async () => {
  const { subscriptions, keyring, link } = await subscribed()
  await expect(subscriptions.addSubscription('', 'http://example.org')).rejects.toThrow('must start with https://')
  await expect(subscriptions.addSubscription('', 'https://a:b@example.org')).rejects.toThrow('has a password in it')
  await expect(subscriptions.addSubscription('', 's3cret')).rejects.toThrow("That isn't a link.")
  // Changed only now, because the setup had to seal its own link. That first subscription is the
  // one still listed at the end.
  keyring.state = 'missing'
  await expect(subscriptions.addSubscription('', link)).rejects.toThrow('no protected storage')
  expect(subscriptions.listSubscriptions()).toHaveLength(1)
})

test('what the person does during a download stands', async () => {
  const { subscriptions, added, add, open, host, link } = await subscribed()
  const waiting: (() => void)[] = []
  host.answer = (_request, response) => waiting.push(() => response.end(FEED))
  const downloads = [subscriptions.refreshSubscription(added.id), subscriptions.addSubscription('Again', link)]
  // Both requests have to be under way before the removal, or nothing would overlap.
  await eventually(() => expect(waiting).toHaveLength(2))
  subscriptions.removeSubscription(added.id)
  add('Tea', '2026-10-14T15:00')
  for (const answer of waiting) answer()
  await Promise.all(downloads)
  expect(subscriptions.listSubscriptions()).toMatchObject([{ name: 'Again', count: 1 }])
  expect(open().titles()).toEqual(['Tea', 'Standup'])
})

test('a round writes the calendar once, and nothing over what was refreshed meanwhile', async () => {
  const { subscriptions, added, file, host, link, titles } = await subscribed()
  const other = await subscriptions.addSubscription('Other', link)
  const save = vi.spyOn(file, 'save')
  const waiting: ((feed: string) => void)[] = []
  host.answer = (_request, response) => waiting.push(feed => response.end(feed))
  const round = subscriptions.refreshAllSubscriptions()
  // The round downloads one calendar after the other. So `waiting[0]` and `waiting[1]` are its own
  // requests, and `waiting[2]` is the single refresh that overtakes it.
  await eventually(() => expect(waiting).toHaveLength(1))
  waiting[0]!(feedOf([]))
  await eventually(() => expect(waiting).toHaveLength(2))
  const alone = subscriptions.refreshSubscription(added.id)
  await eventually(() => expect(waiting).toHaveLength(3))
  waiting[2]!(feedOf(['UID:b | SUMMARY:Newest | DTSTART:20261015T090000Z']))
  await alone
  // Earlier saves don't count: only the one at the end of the round is of interest.
  save.mockClear()
  waiting[1]!(feedOf([]))
  await round
  expect(save).toHaveBeenCalledOnce()
  expect(titles()).toEqual(['Newest'])
  expect(subscriptions.listSubscriptions()).toMatchObject([{ count: 1 }, { id: other.id, count: 0 }])
})
