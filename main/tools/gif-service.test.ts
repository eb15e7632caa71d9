/*
 * Runs the GIF search against a loopback HTTP server and the download against a stubbed global
 * `fetch`, so no test needs the real service. The settings come from environment variables that
 * are stubbed inside each test, and the hook below takes them back, so a test can't lean on what
 * the one before it had set.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { serveOnLoopback } from '../../platform/loopback.fixture.ts'
import { fetchGif, listGifs } from './gif-service.ts'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/** The GIF service, which answers with `reply`. */
async function gifService(reply: { status?: number; body: string }) {
  // Returned while still empty and filled as requests come in, so a test reads it only after
  // awaiting its calls.
  const asked: URL[] = []
  const { url } = await serveOnLoopback((request, response) => {
    // A request's `url` is only path and query, so parsing needs some base; the tests look at
    // neither scheme nor host.
    asked.push(new URL(request.url!, 'http://gifs.test'))
    response.writeHead(reply.status ?? 200).end(reply.body)
  })
  vi.stubEnv('TALLOWMERE_GIF_API_URL', url)
  // The slash shows that the key is escaped: it has to arrive as `k%2Fy`, one segment of the path,
  // not two.
  vi.stubEnv('TALLOWMERE_GIF_API_KEY', 'k/y')
  vi.stubEnv('TALLOWMERE_GIF_SITE_URL', 'https://gifs.test')
  return { asked }
}

const file = (name: string) => ({ url: `https://media.gifs.test/${name}`, width: 9, height: 5 })

test('GIFs are listed as the service ranks them, without what is none', async () => {
  // The first has no type, which counts as a GIF. The sticker's type is refused although it has a
  // file. The third has no medium GIF, so its large one serves as both picture and preview, and
  // without a slug its page is the bare site. The last two fail the schema.
  const items = [
    { id: 7, slug: 'hug', title: 'Hug', file: { md: { gif: file('m.gif') }, sm: { webp: file('s.webp') } } },
    { type: 'sticker', id: 8, file: { md: { gif: file('m.gif') } } },
    { type: 'gif', file: { md: { webp: file('m.webp') }, hd: { gif: file('h.gif') } } },
    { id: 9 },
    null,
  ]
  const { asked } = await gifService({ body: JSON.stringify({ data: { data: items } }) })
  const found = await listGifs(' warm hug ', 'low', 'me')
  expect(found).toEqual([
    {
      id: '7',
      title: 'Hug',
      url: 'https://media.gifs.test/m.gif',
      preview: 'https://media.gifs.test/s.webp',
      width: 9,
      height: 5,
      page: 'https://gifs.test/gifs/hug',
    },
    expect.objectContaining({ id: '', title: 'warm hug', preview: file('h.gif').url, page: 'https://gifs.test' }),
  ])
  // Blanks alone are trimmed to nothing, which asks for the trending list and leaves "GIF" as the
  // title of an untitled item. With the sticker dropped, that item is at index 1.
  expect((await listGifs('  ', 'low', 'me'))[1]!.title).toBe('GIF')
  expect(asked.map(({ pathname }) => pathname)).toEqual(['/api/v1/k%2Fy/gifs/search', '/api/v1/k%2Fy/gifs/trending'])
  expect(Object.fromEntries(asked[0]!.searchParams)).toEqual({
    page: '1',
    per_page: '24',
    customer_id: 'me',
    locale: 'en',
    content_filter: 'low',
    q: 'warm hug',
  })
  expect(asked[1]!.searchParams.has('q')).toBe(false)
})

test('a failure never shows the key', async () => {
  // Each call starts another server and points the address at it, so the latest reply counts.
  await gifService({ status: 503, body: '' })
  await expect(listGifs('', 'low', 'me')).rejects.toThrow('KLIPY answered 503.')
  await gifService({ body: '<html>' })
  await expect(listGifs('', 'low', 'me')).rejects.toThrow("KLIPY's answer can't be read.")
  // One address refuses the connection and the other can't be parsed. `fetch` fails with a
  // TypeError for both, which is replaced because its own words may carry the address.
  for (const unreachable of ['http://127.0.0.1:1', 'nowhere']) {
    vi.stubEnv('TALLOWMERE_GIF_API_URL', unreachable)
    await expect(listGifs('', 'low', 'me')).rejects.toThrow("Tallowmere couldn't reach KLIPY.")
  }
  vi.stubEnv('TALLOWMERE_GIF_API_URL', '')
  // The lookahead fails the match if the key stands anywhere in the message.
  await expect(listGifs('', 'low', 'me')).rejects.toThrow(/^(?!.*k\/y).*the GIF service's address/)
  // Both values are empty now, and the key is checked first, so its message wins.
  vi.stubEnv('TALLOWMERE_GIF_API_KEY', '')
  await expect(listGifs('', 'low', 'me')).rejects.toThrow("GIFs aren't set up in this build.")
})

test('only a GIF of the service is downloaded, up to its limit', async () => {
  vi.stubEnv('TALLOWMERE_GIF_MEDIA_HOST', 'media.gifs.test')
  const gif = 'https://media.gifs.test/a.gif'
  // Taken one per download, in this order. The last body is a single byte over the limit of 15
  // MiB.
  const answers = [
    new Response('GIF89a'),
    new Response('', { status: 404 }),
    new Response(Buffer.alloc(15 * 2 ** 20 + 1)),
  ]
  vi.stubGlobal('fetch', async () => answers.shift())
  expect(await fetchGif(gif)).toBe(Buffer.from('GIF89a').toString('base64'))
  await expect(fetchGif(gif)).rejects.toThrow('KLIPY answered 404.')
  await expect(fetchGif(gif)).rejects.toThrow('That GIF is too big.')
  // The host is checked before anything is fetched, so this call needs no fourth answer.
  await expect(fetchGif('https://evil.test/a.gif')).rejects.toThrow('Only KLIPY GIFs.')
})
