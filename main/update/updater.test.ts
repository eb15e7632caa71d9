/*
 * Runs a real Updater at version 1.9.0 against a release server on loopback, and looks at the
 * files it leaves and the names it asked for. `check` resolves once the record has been read,
 * while a download goes on behind it; its end is seen through `outcome()`. The last test covers
 * the comparison of versions and the joining of notes without any server.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { isNewer, notesText } from './release-record.ts'
import { playReleases } from './releases.fixture.ts'
import { Updater } from './updater.ts'

async function looking() {
  const releases = await playReleases()
  const folder = temporaryFolder()
  const updater = new Updater({
    version: '1.9.0',
    folder,
    releasesUrl: () => releases.url,
    releasesKey: () => releases.key,
    program: '/opt/tallowmere',
    quit: vi.fn(),
  })
  // Gives the version or the error message, whichever event comes first. Its 'error' listener is
  // also needed because an emitter throws when that event has no listener.
  const outcome = () =>
    new Promise<string>(resolve => {
      updater.once('downloaded', ({ version }) => resolve(version))
      updater.once('error', ({ message }) => resolve(message))
    })
  return { releases, folder, updater, outcome }
}

test('a newer release is downloaded once, and the one before it is removed', async () => {
  const { releases, folder, updater, outcome } = await looking()
  releases.publish('1.9.0', 'this one')
  expect(await updater.check()).toEqual({ version: '1.9.0', newer: false })
  expect(releases.asked()).toEqual(['latest.json'])

  // Newer because 10 is more than 9; compared as text, 1.10.0 would come before 1.9.0.
  releases.publish('1.10.0', 'the next')
  let downloaded = outcome()
  expect(await updater.check()).toEqual({ version: '1.10.0', newer: true })
  expect(await downloaded).toBe('1.10.0')
  expect(readFileSync(updater.installer!, 'utf8')).toBe('the next')
  releases.asked()
  downloaded = outcome()
  await updater.check()
  // The file on disk already has the released digest, so 'downloaded' comes again after fetching
  // nothing but the record.
  expect([await downloaded, releases.asked()]).toEqual(['1.10.0', ['latest.json']])

  releases.publish('2.0.0', 'the third')
  downloaded = outcome()
  await updater.check()
  await downloaded
  // The installer of 1.10.0 was kept while 2.0.0 was being downloaded. This further check finds
  // 2.0.0 complete and removes the older file.
  await updater.check()
  await outcome()
  expect(readdirSync(folder)).toEqual(['tallowmere-2.0.0'])
  expect(await updater.isSound()).toBe(true)
  writeFileSync(updater.installer!, 'another')
  expect(await updater.isSound()).toBe(false)

  // The published release is no longer newer than the running one, so the whole folder goes.
  releases.publish('1.9.0', 'this one')
  await updater.check()
  expect(existsSync(folder)).toBe(false)
})

test('only what the maker released becomes an installer', async () => {
  const { releases, folder, updater, outcome } = await looking()
  // The release has 8 bytes. The first text has 7 and fails at the end; the second has 15 and is
  // broken off as soon as more than 8 have arrived.
  for (const served of ['another', 'somewhat longer']) {
    releases.publish('2.0.0', 'the next')
    releases.files.set('tallowmere-2.0.0', served)
    const failure = outcome()
    await updater.check()
    expect(await failure).toBe("The downloaded installer isn't the one that was released. It was deleted.")
  }
  releases.publish('2.0.0', 'theirs', null, releases.anotherMaker)
  await expect(updater.check()).rejects.toThrow("isn't signed by the maker")
  releases.files.set('latest.json', '<html>')
  await expect(updater.check()).rejects.toThrow("isn't described in a way that Tallowmere understands.")
  releases.files.clear()
  await expect(updater.check()).rejects.toThrow('the server answered with 404.')
  releases.url = 'http://127.0.0.1:1'
  await expect(updater.check()).rejects.toThrow("Tallowmere couldn't reach its releases.")
  // The folder exists because the first downloads created it, and it's empty because their partial
  // files were removed.
  expect([updater.installer, readdirSync(folder)]).toEqual([undefined, []])
})

test('versions are compared by their numbers, and notes become one text', () => {
  expect(['1.10.0', '1.9.1', '2.0.0'].every(version => isNewer(version, '1.9.0'))).toBe(true)
  // The first differing number decides: 0.10.9 is older since 0 is less than 1, whatever follows.
  expect(['1.9.0', '1.8.9', '0.10.9'].some(version => isNewer(version, '1.9.0'))).toBe(false)
  expect(
    notesText([
      { version: '2.1.0', notes: 'Quicker.\n' },
      { version: '2.0.1', notes: null },
      { version: '2.0.0', notes: 'New.' },
    ]),
  ).toBe('2.1.0\nQuicker.\n\n2.0.0\nNew.')
  expect([notesText(' Calm. '), notesText(''), notesText([])]).toEqual(['Calm.', null, null])
})
