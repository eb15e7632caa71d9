/*
 * Checks how attachments are lifted out of chat records: what is captured, why something isn't,
 * and what the inventory says of it. Most tests give `AttachmentCollector` a made-up transport
 * whose answers are spelled out in the address, so no network is needed. The last one runs the
 * real transport against a server on this machine, to check the connection, the certificate's name
 * and the size limit.
 */
import { randomBytes } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { loopbackCertificate, serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import { sha256 } from '../../system/sha256.ts'
import { AttachmentCollector, decode } from './attachment-collector.ts'
import { type AttachmentTransport, fetchAttachment, httpsTransport, publicAddress } from './attachment-fetch.ts'

/**
 * A host that isn't listed here resolves to 8.8.8.8. "mixed" has one public and one private
 * address, and is refused for the private one.
 */
const HOSTS: Record<string, string[]> = { mixed: ['8.8.8.8', '10.0.0.1'], six: ['2001:4860::1'], none: [] }

/** The path says what is answered: "/hop/2" redirects twice, "/404" fails so, "/image/jpeg" has that type. */
const transport: AttachmentTransport = {
  lookup: async host =>
    (HOSTS[host] ?? ['8.8.8.8']).map(address => ({ address, family: address.includes(':') ? 6 : 4 })),
  async get({ pathname }, address) {
    // The connection has to go to the address that was looked up and checked, not to one resolved
    // a second time.
    expect(address).toBe('8.8.8.8')
    const [, first, second] = pathname.split('/')
    const bytes = Buffer.from('fetched')
    if (first === 'broken') throw new Error('certificate of https://host/?key=1 is bad')
    // The first host is fine but the redirect leads to "mixed", so this fails only if addresses
    // are checked again after each redirect.
    if (first === 'inward') return { status: 302, location: 'https://mixed/image/png', bytes }
    // The location is relative: "/hop/3" leads to "/hop/2", "/hop/1" and then "/image/png", which
    // makes three redirects and is still allowed. "/hop/4" needs a fourth.
    if (first === 'hop')
      return { status: 302, location: second === '1' ? '/image/png' : `${Number(second) - 1}`, bytes }
    // "image" isn't a number, so "/image/jpeg" is answered with 200 and that type. "/200" has no
    // second part, hence no type, and ends as `invalid-media-type`.
    return { status: Number(first) || 200, mediaType: second && `${first}/${second}`, bytes }
  },
}

const collector = (options: Partial<ConstructorParameters<typeof AttachmentCollector>[0]> = {}) =>
  new AttachmentCollector({ includePictures: true, put: async bytes => sha256(bytes), transport, ...options })
const image = (url: string, more = {}) => ({ type: 'image', url, ...more })

test.each<[object, string]>([
  [image('https://host/hop/3'), 'captured'],
  [image('https://host/image/png', { media_type: 'image/PNG' }), 'captured'],
  [{ type: 'image_url', image_url: { url: 'data:image/gif;base64,AAAA' } }, 'captured'],
  [{ type: 'input_audio', input_audio: { format: 'mp3', data: 'AA\nAA' } }, 'captured'],
  [image('https://host/hop/4'), 'redirect-limit'],
  [image('http://host/image/png'), 'unsafe-url'],
  [image('https://me@host/image/png'), 'unsafe-url'],
  [image('https://host:8443/image/png'), 'unsafe-url'],
  ...['mixed', 'six', 'none', 'host/inward'].map((host): [object, string] => [
    image(`https://${host}/`),
    'private-or-unsupported-address',
  ]),
  [image('https://host/403'), 'authentication-required-or-expired'],
  [image('https://host/410'), 'expired-or-missing'],
  [image('https://host/206'), 'http-failure'],
  [image('https://host/200'), 'invalid-media-type'],
  [image('https://host/text/html'), 'media-type-mismatch'],
  [image('https://host/image/jpeg', { mimeType: 'image/png' }), 'media-type-mismatch'],
  [image('https://host/broken'), 'capture-failed'],
  [image('data:image/png,abc'), 'unsupported-data-url'],
  [{ media_type: 'image/png; x', data: 'AAAA' }, 'invalid-media-type'],
  [{ media_type: 'image/png', data: 'AAA' }, 'invalid-or-oversized-base64'],
  [{ type: 'file', file_path: '/etc/passwd' }, 'unsupported-local-path'],
  [{ type: 'file', file_id: 'f-1' }, 'file-id-capture-unsupported'],
])('%j: %s', async (part, outcome) => {
  const attachments = collector()
  // `lift` must leave the record it's given untouched, so a copy from before is compared with it
  // afterwards.
  const before = structuredClone(part)
  const lifted = await attachments.lift({ id: 'm', content: [part] })
  expect(attachments.inventory.map(item => item.reason ?? item.status)).toEqual([outcome])
  expect(part).toEqual(before)
  // What was captured is replaced by its hash and its size; what wasn't stays in the record as it
  // came.
  if (outcome === 'captured')
    expect(JSON.stringify(lifted)).toMatch(/_tallowmere_object":"[0-9a-f]{64}","\w+_bytes":\d/)
  else expect(lifted).toEqual({ id: 'm', content: [part] })
})

test('the inventory holds neither a query nor the picture that was left out', async () => {
  const attachments = collector({ includePictures: false })
  const parts = [
    image('https://me:pw@host/a.png?key=1'),
    image('data:image/png;base64,AAAA'),
    { type: 'file', url: 'https://host/image/png' },
    { type: 'text', url: 'https://host/' },
  ]
  // With pictures left out, even the file's address is only marked as omitted. The text part has a
  // `url` too, but isn't an attachment and passes through.
  expect(await attachments.lift(parts, 'chat/message/0')).toEqual([
    ...['image', 'image', 'file'].map(type => ({ type, url_tallowmere_omitted: true })),
    parts[3],
  ])
  expect(attachments.inventory.map(({ location, reference }) => `${location} ${reference}`)).toEqual([
    'chat/message/0/0/url https://host/a.png',
    'chat/message/0/1/url data://image/png',
    'chat/message/0/2/url https://host/image/png',
  ])
})

test('attempts, bytes and time are bounded for all that is fetched, and photos within the messages are all kept', async () => {
  const reasons = async (attachments: AttachmentCollector, parts: object[]) => {
    await attachments.lift(parts)
    return attachments.inventory.map(item => item.reason ?? item.status)
  }
  const photos = Array(101).fill({ mimeType: 'image/png', data: 'AAAA' })
  // Of the 101 pictures to fetch, the hundredth is still tried and the last meets `capture-limit`.
  // The photos within the messages and the local path don't count towards that, so the photo at
  // the very end is captured.
  const many = [...photos, { type: 'file', file_path: 'a' }, ...Array(101).fill(image('https://host/404')), photos[0]]
  expect((await reasons(collector(), many)).slice(-3)).toEqual(['expired-or-missing', 'capture-limit', 'captured'])
  let time = 0
  // Each look at the clock moves it on by 31 seconds, so the limit is reached without waiting.
  const slow = collector({ now: () => (time += 31_000) })
  expect(await reasons(slow, Array(3).fill(image('https://host/404')))).toEqual([
    'expired-or-missing',
    'expired-or-missing',
    'time-limit',
  ])

  // Five files of 18 MiB make 90 MiB and are captured; the sixth would make 108 and is refused.
  // The seventh names another origin than the resolver's, which is the reason given even though
  // the bytes are used up.
  const bytes = Buffer.alloc(18 * 1024 * 1024)
  const resolver = { origin: 'https://files', resolve: async () => ({ bytes, mediaType: 'a/b' }) }
  const files = [...Array(6).fill('https://files'), 'https://other'].map(origin => ({
    type: 'file',
    file_id: 'f',
    origin,
  }))
  expect((await reasons(collector({ resolver, put: async () => sha256('') }), files)).slice(-3)).toEqual([
    'captured',
    'byte-limit',
    'foreign-provider-origin',
  ])
})

test('base64 of any length is decoded strictly', async () => {
  // Sizes 0 to 3 cover each way base64 can be padded, and 20 MiB is a large one that must still
  // pass. Space around the text is allowed.
  for (const size of [0, 1, 2, 3, 20 * 1024 * 1024]) {
    const bytes = randomBytes(size)
    expect((await decode(` ${bytes.toString('base64')}\n`)).equals(bytes)).toBe(true)
  }
  // Bad lengths, misplaced padding and the URL alphabet are refused. The last text has four
  // characters more than 20 MiB needs (27,962,028), and would decode to 20,971,524 bytes, four too
  // many.
  for (const text of ['A', 'AA=A', 'AA==AAAA', 'A===', 'AA-_', 'A'.repeat(27_962_032)]) {
    await expect(decode(text)).rejects.toThrow('invalid-or-oversized-base64')
  }
})

test('only public addresses are asked', () => {
  expect(['172.32.0.1', '198.20.0.1', '100.128.0.1'].every(publicAddress)).toBe(true)
  const others =
    '0.1.1.1 127.0.0.1 169.254.169.254 172.31.255.255 192.0.1.1 192.168.1.1 198.19.0.1 203.0.200.1 100.100.0.1 224.0.0.1 ::1 8.8.8'
  expect(others.split(' ').filter(publicAddress)).toEqual([])
})

test('the real transport connects to the vetted address, checks the name, and drops what is too large', async () => {
  const certificate = await loopbackCertificate('files.invalid')
  const { port } = await serveOnLoopback((request, response) => {
    response.writeHead(200, { 'content-type': 'image/png; q=1' })
    // "/endless" sends ten bytes and never ends. With a limit of 9 the refusal must therefore come
    // while bytes arrive, not after the answer is complete.
    response[request.url === '/endless' ? 'write' : 'end']('0123456789')
  }, certificate)
  const real = httpsTransport(certificate.cert)
  // Names under `.invalid` don't resolve, so an answer proves that the given address was used and
  // the name served only for the certificate.
  const get = (host: string, path: string, maxBytes: number) =>
    real.get(new URL(`https://${host}:${port}${path}`), '127.0.0.1', AbortSignal.timeout(15_000), maxBytes)
  // Ten bytes with a limit of ten still pass, and the type loses its "q=1" parameter.
  expect(await get('files.invalid', '/', 10)).toMatchObject({
    status: 200,
    mediaType: 'image/png',
    bytes: Buffer.from('0123456789'),
  })
  await expect(get('files.invalid', '/endless', 9)).rejects.toThrow('byte-limit')
  // The same server answers, but its certificate is for another name.
  await expect(get('other.invalid', '/', 10)).rejects.toThrow(/altnames/)
  await expect(fetchAttachment('https://localhost/', AbortSignal.timeout(15_000))).rejects.toThrow('private-or')
  // This `get` never settles and ignores the signal, so `fetchAttachment` has to give up by itself
  // when the time is over.
  const silent = { ...transport, get: vi.fn(() => new Promise<never>(() => {})) }
  await expect(fetchAttachment('https://host/', AbortSignal.timeout(5), silent)).rejects.toThrow('timeout')
})
