/*
 * Plays a small GitHub collection through a fixture server and lists it with a real SkillCatalog
 * and a clock that the tests move by hand. The first test follows one listing from folder order to
 * icons and expiry. The second swaps the server's `trouble` hook for failing answers, then lists
 * once more with the same catalog to show that no failure stuck.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { CATALOG } from '../../../bridge/services/skill-catalog.ts'
import { playGitHub, skillText } from './github.fixture.ts'
import { GitHub } from './github.ts'
import { SkillCatalog } from './skill-catalog.ts'

/**
 * `tools/zip` has a PNG in capitals, which still beats its SVG. In `art/paint` the PNG is exactly
 * 200,000 bytes, not under the limit, so the SVG wins. The root and `.hidden` skills must not
 * appear.
 */
async function collection() {
  const played = await playGitHub({
    'letta-ai/skills': {
      'SKILL.md': skillText('root'),
      '.hidden/SKILL.md': skillText('hidden'),
      'tools/zip/SKILL.md': skillText('Archives', 'Run `7z`.'),
      'tools/zip/assets/a.svg': '<svg/>',
      'tools/zip/assets/b.PNG': 'png',
      'tools/lost/SKILL.md': skillText('never read'),
      'tools/lost/assets/a.png': 'png',
      'art/paint/SKILL.md': skillText('paint'),
      'art/paint/assets/large.png': Buffer.alloc(200_000),
      'art/paint/assets/small.svg': '<svg/>',
    },
  })
  // Both the text and the icon of `lost` fail, yet it is listed under its folder's name.
  played.trouble = (path, response) => path.includes('/lost/') && response.writeHead(500).end()
  const clock = new ManualClock()
  return { played, clock, catalog: new SkillCatalog(new GitHub(clock, played.apiUrl, played.rawUrl), clock) }
}

test('the collection is listed in order, with icons and needs, and kept for half an hour', async () => {
  const { played, clock, catalog } = await collection()
  expect(await catalog.listCatalog()).toMatchObject([
    { name: 'paint', group: 'art', icon: `data:image/svg+xml;base64,${btoa('<svg/>')}` },
    {
      name: 'Archives',
      description: 'All about Archives',
      source: { ...CATALOG, path: 'tools/zip' },
      needs: { programs: ['7z'] },
      icon: `data:image/png;base64,${btoa('png')}`,
    },
    { name: 'lost', description: '', icon: null },
  ])
  played.push('letta-ai/skills', {})
  // One millisecond early the three old skills still come back, though the collection is now
  // empty. At exactly half an hour it is read again.
  clock.advance(30 * 60_000 - 1)
  expect(await catalog.listCatalog()).toHaveLength(3)
  clock.advance(1)
  expect(await catalog.listCatalog()).toEqual([])
})

test("GitHub's troubles are told in words, and none is kept", async () => {
  const { played, clock, catalog } = await collection()
  const address = `${played.apiUrl}/repos/letta-ai/skills/git/trees/main?recursive=1`
  const troubles: [typeof played.trouble, string][] = [
    [(_, response) => response.writeHead(429).end(), 'GitHub is limiting requests right now.'],
    [(_, response) => response.writeHead(502).end(), `GitHub said 502 for ${address}.`],
    [(_, response) => response.end('<html>'), "GitHub's answer couldn't be read."],
    [(_, response) => response.destroy(), "Tallowmere couldn't reach GitHub."],
  ]
  for (const [trouble, message] of troubles) {
    played.trouble = trouble
    await expect(catalog.listCatalog()).rejects.toThrow(message)
  }

  const begun = vi.fn()
  // The answer begins and never ends. `write` may return false when its buffer is full, so `||
  // true` keeps the hook's result truthy.
  played.trouble = (_, response) => response.write('{"tree":', begun) || true
  const stalled = catalog.listCatalog()
  // The clock may move only once the answer is under way, or the timeout might not be waiting yet.
  await vi.waitUntil(() => begun.mock.calls.length > 0, 15_000)
  clock.advance(30_000)
  await expect(stalled).rejects.toThrow("GitHub didn't answer in time.")
  played.trouble = () => false
  expect(await catalog.listCatalog()).toHaveLength(3)
})
