/*
 * Fills a profile with chats, messengers, connectors, memory, schedules, calendars, follow-ups and
 * backups, restarts the application and then checks them one after the other. The companions' ids
 * come from `make()`, before the restart, and must still be valid after it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { ana, answeredWith } from '../platform/messengers/fixture/messengers.ts'
import { LivedInProfile } from './fixture/lived-in-profile.ts'

test('a profile with everything on has all of it again after a restart', async () => {
  const profile = new LivedInProfile()
  onTestFinished(() => profile.end())
  await profile.make()
  const { application, ask, companions, servers } = profile
  const { wren, rowan } = companions
  expect(await application.quit()).toBe(0)
  await application.start()

  await profile.say(rowan.id, rowan.ownChat, 'And then?')
  // The question does not mention spring, so the word in the newest row has to come from what was
  // said before the restart.
  expect((await ask.loadHistory(rowan.ownChat, 1)).rows).toMatchObject([{ text: expect.stringContaining('spring') }])
  for (const channel of ['telegram', 'discord'] as const) {
    // For Telegram the condition is true at once; Discord must be online again before anything is
    // written to it.
    await expect.poll(() => channel === 'telegram' || servers.discord.isOnline).toBe(true)
    servers[channel].write(ana, answeredWith(channel, 'Back again'))
    await expect.poll(() => servers[channel].sent.at(-1)?.text).toBe('Back again')
  }
  const [almanac] = (await ask.listConnectors(wren.id)).connectors
  expect(await ask.testConnector(almanac!.id)).toHaveLength(2)
  expect((await ask.listMemory(wren.id)).files.filter(({ path }) => path.includes('keeping-bees'))).toHaveLength(1)
  expect(await ask.listSchedules(wren.id)).toHaveLength(1)
  expect(await ask.listCalendarSubscriptions()).toMatchObject([{ status: 'ok' }])
  expect((await ask.getFollowups(wren.id, wren.ownChat)).items).toHaveLength(1)
  expect(await ask.listBackupCompanions()).toHaveLength(3)
  expect(await application.quit()).toBe(0)
  // Read after quitting, so that the shutdown is covered too. Even a warning fails the test.
  expect(application.log()).not.toMatch(/ERROR|WARN/)
})
