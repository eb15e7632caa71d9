import type { RequestListener } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { serveOnLoopback } from '../../platform/loopback.fixture.ts'
import { DownloadTooBig, hostIsOrUnder, readCapped, safeFetch } from './guarded-download.ts'

/** Every https address leads to this server of the test; "/to?address" sends there. */
async function web(answer: RequestListener = (_, response) => response.end('Hello')) {
  const asked: string[] = []
  const { port } = await serveOnLoopback((request, response) => {
    asked.push(`${request.headers['x-host']}${request.url} ${request.headers.authorization ?? '-'}`)
    const [path, target] = request.url!.split('?')
    if (path !== '/to') return answer(request, response)
    response.writeHead(302, target ? { Location: decodeURIComponent(target) } : {}).end('Elsewhere')
  })
  const realFetch = fetch
  vi.stubGlobal('fetch', (address: URL, options: RequestInit) => {
    const headers = new Headers(options.headers)
    headers.set('x-host', address.host)
    return realFetch(`http://127.0.0.1:${port}${address.pathname}${address.search}`, { ...options, headers })
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  return { asked }
}

const to = (address: string) => `https://one.test/to?${encodeURIComponent(address)}`

test('redirects are followed, and only who is trusted gets the credential', async () => {
  const { asked } = await web()
  const trusted = ({ host }: URL) => hostIsOrUnder(host, 'one.test')
  const response = await safeFetch(to('https://two.test/file'), { authorization: 'Bearer secret', trusted })
  expect(await response.text()).toBe('Hello')
  expect(asked).toEqual([expect.stringMatching(/^one\.test.* Bearer secret$/), 'two.test/file -'])
})

test.each([
  ['http://one.test/', 'Only https addresses are downloaded.'],
  [to('http://two.test/'), 'Only https addresses are downloaded.'],
  [to('file:///etc/passwd'), 'Only https addresses are downloaded.'],
  [to('https://ann:secret@two.test/'), "Addresses with a name and password in them aren't downloaded."],
  ['https://one.test/to', 'The address redirected nowhere.'],
  [to(to(to(to('/')))), 'The address redirected too many times.'],
])('%s is refused', async (address, reason) => {
  await web()
  await expect(safeFetch(address)).rejects.toThrow(reason)
})

test('what has not changed is told to the caller, who may also give up', async () => {
  await web((_, response) => response.writeHead(304).end())
  expect((await safeFetch(to('/'))).status).toBe(304)
  await expect(safeFetch('https://one.test/', { signal: AbortSignal.abort(new Error('Stopped.')) })).rejects.toThrow(
    'Stopped.',
  )
})

test('a body is read up to its limit, in size and in time', async () => {
  await web(({ url }, response) => {
    if (url === '/declared') response.writeHead(200, { 'Content-Length': 11 })
    response.write('12345')
    if (url !== '/slow') response.end('67890')
  })
  const read = async (path: string, limit: number, timeoutMs?: number) =>
    readCapped(await safeFetch(`https://one.test/${path}`, { timeoutMs }), limit)
  expect(`${await read('whole', 10)}`).toBe('1234567890')
  await expect(read('whole', 9)).rejects.toThrow(DownloadTooBig)
  await expect(read('declared', 10)).rejects.toThrow(DownloadTooBig)
  await expect(read('slow', 10, 200)).rejects.toThrow(/timeout/)
  expect(await readCapped(new Response(null), 0)).toHaveLength(0)
})

test('a host belongs to its own site only', () => {
  expect(['one.test', 'API.One.test.', 'one.test.'].every(host => hostIsOrUnder(host, 'One.test'))).toBe(true)
  expect(['none.test', 'one.test.evil.test', ''].some(host => hostIsOrUnder(host, 'one.test'))).toBe(false)
})
