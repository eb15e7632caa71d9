/*
 * Measures how often timers wake a process while the rest of an answer is awaited, once with plain
 * `fetch` and once with `fetchPatiently`. Each is run in a Node process of its own, so that the
 * timers of the test runner aren't counted.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { listenOnLoopback } from '../platform/loopback.fixture.ts'

/** How often a timer goes off in a process that does nothing but wait for an answer. */
async function wakingsWith(fetcher: 'fetch' | 'fetchPatiently', url: string): Promise<number> {
  const script = `
    import { createHook } from 'node:async_hooks'
    import { fetchPatiently } from '${new URL('fetch-patiently.ts', import.meta.url)}'
    const timers = new Set()
    let wakings = 0
    createHook({ init: (id, type) => type === 'Timeout' && timers.add(id), before: id => timers.has(id) && wakings++ }).enable()
    const answer = await ${fetcher}('${url}')
    wakings = 0
    if ((await answer.text()) === 'early, late') console.log(String(wakings))`
  // The count starts again at zero once the headers are there, so what connecting took is left
  // out.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script])
  // The script prints only after the whole body came; otherwise this is NaN, and both comparisons
  // fail.
  return Number.parseInt(stdout, 10)
}

test('an answer that keeps us waiting lets the process sleep', async () => {
  const server = await listenOnLoopback((_request, response) => {
    response.write('early, ')
    setTimeout(() => response.end('late'), 4000)
  })
  try {
    const [usual, patient] = await Promise.all([
      wakingsWith('fetch', server.url),
      wakingsWith('fetchPatiently', server.url),
    ])
    // Making the connection has a limit in both.
    expect(patient).toBeLessThanOrEqual(2)
    expect(usual).toBeGreaterThan(patient)
  } finally {
    server.close()
  }
}, 30_000)
