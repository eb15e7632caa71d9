/*
 * Tries the Codex install from the first request to the finished folder, against a server on this
 * machine. releasePage builds the scene: a played computer, a packed archive with its digest, a
 * record of the requested addresses and an install call bound to them. The tests then compare the
 * words of the error, the requests made and what lies in the root folder. Further down, the
 * download and the tar helpers are called directly, for cases such as the size limit.
 */
import { createHash, randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import { runTar, unsafeEntries } from './codex-archive.ts'
import { download, MAX_DOWNLOAD_BYTES } from './codex-download.ts'
import { type InstallOptions, installCodex } from './codex-install.ts'
import { playedComputer } from './fixture/played-programs.ts'
import { fetchFrom, packRelease } from './fixture/played-release.ts'
import { resolveCodex } from './image-programs.ts'
import { writeFailure } from './install-error.ts'

const VERSION = '0.167.0-x86_64-unknown-linux-musl'

async function releasePage(answer?: RequestListener, tarOptions?: string[]) {
  const played = await playedComputer()
  const { bytes, digest } = packRelease(played.home, { tarOptions })
  const asked: string[] = []
  const { url } = await serveOnLoopback((request, response) => {
    asked.push(request.url!)
    // An address ending in /package gets the archive whatever `answer` would say, so a chain of
    // redirects has somewhere to arrive.
    if (answer && !request.url!.endsWith('/package')) answer(request, response)
    else response.writeHead(200, { 'content-length': bytes.length }).end(bytes)
  })
  const root = played.computer.managedCodexRoot
  const progress: (number | null)[] = []
  const stop = new AbortController()
  const install = (options?: Partial<InstallOptions>) =>
    installCodex({
      root,
      digest,
      triple: 'x86_64-unknown-linux-musl',
      signal: stop.signal,
      onProgress: fraction => progress.push(fraction),
      deps: { fetch: fetchFrom(url) },
      ...options,
    })
  return { ...played, root, asked, progress, stop, install }
}

const redirectTo =
  (location: string): RequestListener =>
  (_request, response) =>
    response.writeHead(302, { location }).end()

test("Codex is installed over five redirects and an earlier try's leftovers, once; the person's own comes first", async () => {
  let hops = 0
  // Requests 1 to 4 are sent on to /a/b and the fifth to the relative 'package', which resolves
  // against that address to /a/package. The sixth gets the archive: five redirects, six requests.
  const { install, root, write, asked, progress, computer, installCodex, codexPackage } = await releasePage(
    (request, response) =>
      redirectTo(++hops < 5 ? 'https://objects.githubusercontent.com/a/b' : 'package')(request, response),
  )
  // A version folder without bin/codex doesn't count as installed, so resolveCodex gives null and
  // the install has to replace it.
  for (const leftover of [VERSION, `${VERSION}.part`]) write(join(root, leftover, 'old'), '')
  expect(resolveCodex(computer)).toBeNull()
  const command = await install()
  expect([asked[0], asked.at(-1)]).toEqual([
    '/github.com/openai/codex/releases/download/rust-v0.167.0/codex-package-x86_64-unknown-linux-musl.tar.gz',
    '/objects.githubusercontent.com/a/package',
  ])
  expect([readdirSync(root), readdirSync(join(root, VERSION))]).toEqual([[VERSION], ['bin']])
  expect(await install()).toBe(command)
  // The second install returned before its first report, so these are one run's values: 0 at the
  // start, 1 from the download, 1 after the rename.
  expect([asked.length, progress]).toEqual([6, [0, 1, 1]])
  expect(resolveCodex(computer)).toMatchObject({ command, prefix: [], source: 'managed', version: '0.167.0' })

  // The played computer's installCodex, which shadows the import, puts the person's own npm
  // package in place. The managed copy is still there, so the changed answer shows which goes
  // first.
  installCodex()
  const prefix = [join(codexPackage, 'bin/codex.js')]
  expect(resolveCodex(computer)).toMatchObject({ prefix, version: null, env: { ELECTRON_RUN_AS_NODE: '1' } })
  installCodex({ native: true })
  expect(resolveCodex(computer)).toMatchObject({ prefix: [], env: { CODEX_MANAGED_PACKAGE_ROOT: codexPackage } })
})

// Each row has part of the error, the server's answer, the number of requests and options for
// packing. A refused address counts 1 because it is checked before it is asked; 'again' counts 6,
// five redirects followed and the sixth refused. The last two rows serve an archive whose digest
// matches, so the look at its entries is what stops them.
test.each<[string, RequestListener | undefined, number, string[]?]>([
  ['redirected too many times', redirectTo('again'), 6],
  ['somewhere unofficial', redirectTo('http://github.com/package'), 1],
  ['somewhere unofficial', redirectTo('https://github.com.evil.test/package'), 1],
  ['somewhere unofficial', redirectTo('https://me@github.com/package'), 1],
  ['without saying where', (_request, response) => response.writeHead(302).end(), 1],
  ['the release page answered 404', (_request, response) => response.writeHead(404).end('No'), 1],
  ["didn't match the checksum", (_request, response) => response.end('Something else'), 1],
  ["couldn't be saved", (_request, response) => response.write('Half', () => response.destroy()), 1],
  ['unexpected file paths', undefined, 1, ['-P', '--transform', 's,bin/bulk,../escaped,']],
  ["didn't contain the Codex program", undefined, 1, ['--exclude', 'codex']],
])('%s: nothing is left', async (message, answer, requests, tarOptions) => {
  const { install, root, asked } = await releasePage(answer, tarOptions)
  await expect(install()).rejects.toThrow(message)
  expect([readdirSync(root), asked.length]).toEqual([[], requests])
})

// Both checks come before the root folder is made, so even that must be missing.
test('without a release or its digest nothing is asked for or written', async () => {
  const { install, root, asked } = await releasePage()
  await expect(install({ triple: null })).rejects.toThrow(/^OpenAI doesn't publish .* Grok can still make images\.$/)
  await expect(install({ digest: '' })).rejects.toThrow("can't check a Codex download for this computer")
  expect([existsSync(root), asked]).toEqual([false, []])
})

test('a download of unknown size is cancelled, and leaves nothing', async () => {
  // Without a content-length the size is reported as null, and without an end the download hangs
  // until it is aborted.
  const { install, root, progress, stop } = await releasePage((_request, response) => response.write('Some'))
  const installed = install()
  await expect.poll(() => progress).toEqual([0, null])
  stop.abort()
  await expect(installed).rejects.toThrow('Setup was cancelled.')
  expect(readdirSync(root)).toEqual([])
})

test('pieces of any size reach the file as they came, and are let go of', async () => {
  const path = join((await playedComputer()).home, 'package')
  // Each of these has a buffer to itself, and length 0 afterwards shows that the buffer was handed
  // over. The two parts of `shared` lie on one buffer, where giving away the first would empty the
  // second as well.
  const own = [1, 2 ** 20 - 1, 70_000, 3_000_000].map(size => new Uint8Array(randomBytes(size)))
  const shared = new Uint8Array(randomBytes(10))
  const pieces = [...own, shared.subarray(0, 4), shared.subarray(4)]
  const whole = Buffer.concat(pieces)
  const body = new ReadableStream({ pull: stream => (pieces.length ? stream.enqueue(pieces.shift()) : stream.close()) })
  const fetch = async () => new Response(body)
  await download('https://github.com/a', path, { fetch, signal: new AbortController().signal, onProgress() {} })
  expect(readFileSync(path).equals(whole)).toBe(true)
  expect(own.map(piece => piece.length)).toEqual([0, 0, 0, 0])
})

test('a download ends at its largest size', async () => {
  // A hundred pieces fill the limit exactly and one more byte goes over it. The piece that is too
  // much is refused before it is reported, so `accepted` stays at 100.
  const sizes = [...Array(100).fill(MAX_DOWNLOAD_BYTES / 100), 1]
  let accepted = 0
  const fetch = async () =>
    new Response(new ReadableStream({ pull: stream => stream.enqueue(new Uint8Array(sizes.shift())) }))
  const watch = { fetch, signal: new AbortController().signal, onProgress: () => accepted++ }
  await expect(download('https://github.com/a', '/dev/null', watch)).rejects.toThrow('far larger')
  expect(accepted).toBe(100)
})

test('what tar and the disk refuse is told in words', async () => {
  const { install } = await releasePage((_request, response) => response.end('No archive'))
  // The digest of the wrong content, so that the checksum passes and tar is the one to refuse.
  const digest = createHash('sha256').update('No archive').digest('hex')
  await expect(install({ digest })).rejects.toThrow(/^The download couldn't be unpacked\. tar: .* tar: /)
  const withoutTar = (platform: NodeJS.Platform) =>
    runTar([], new AbortController().signal, platform, { PATH: '/none' })
  await expect(withoutTar('win32')).rejects.toThrow("This version of Windows doesn't include the tar program")
  await expect(withoutTar('linux')).rejects.toThrow("The download couldn't be unpacked: spawn tar ENOENT")
  expect(writeFailure({ code: 'ENOSPC' }).message).toMatch(/^There isn't enough space/)
  expect(writeFailure({ code: 'EPERM' }).message).toMatch(/^Tallowmere isn't allowed/)

  // 'bin/../../a' climbs one step above the folder, while 'bin/../a' ends inside it and 'a..b' is
  // merely a name.
  const unsafe = ['/etc/a', '\\a', 'C:a', 'bin/../../a', 'bin\\..\\..\\a']
  expect(unsafeEntries([...unsafe, '', 'bin/../a', 'a..b'])).toEqual(unsafe)
})
