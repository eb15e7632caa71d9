/*
 * Tests `LooksFolder` on real files, by comparing the looks it returns, the JSON it writes and the
 * picture files that lie beside it. The fixture can put a `looks.json` in place before anything is
 * read. `open` gives another instance on the same folder, which has nothing cached and so shows
 * what really reached the disk.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { LooksFolder } from './looks.ts'
import { dataUrl, JPEG, mediaFolder, PNG } from './media-folder.fixture.ts'

const png = dataUrl('png', PNG)
const jpeg = dataUrl('jpeg', JPEG)

function looksFixture(content?: object | string) {
  const { folder } = mediaFolder()
  const path = join(folder, 'looks.json')
  // A string is written as it is, so that a test can store broken JSON; an object is turned into
  // JSON first.
  if (content) writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  const open = () => new LooksFolder(folder)
  // Leaves out `looks.json` and any damaged copy put aside, so that only pictures are counted.
  const pictures = () => readdirSync(folder).filter(name => !name.endsWith('.json'))
  return { folder, path, looks: open(), open, pictures, written: () => JSON.parse(readFileSync(path, 'utf8')) }
}

test('pictures and colours are kept, replaced and removed', () => {
  const { looks, open, pictures, written } = looksFixture()
  looks.setLookImage('agent/1', 'avatar', png)
  looks.setLookImage('agent/1', 'background', png)
  looks.setLookImage('me', 'avatar', png)
  expect(looks.setLookImage('agent/1', 'avatar', jpeg)).toEqual({
    me: { avatar: png },
    agents: { 'agent/1': { avatar: jpeg, background: png, accent: null, blur: 14 } },
  })
  // The pattern covers a UUID: 8 digits, a hyphen and 27 more characters. Four pictures were set
  // but three remain, since the companion's first avatar was replaced. The slash of the id has
  // become an underscore.
  expect(pictures().map(name => name.replace(/[\da-f]{8}-[\da-f-]{27}/, 'x'))).toEqual([
    'agent_1-avatar-x.jpg',
    'agent_1-background-x.png',
    'me-avatar-x.png',
  ])
  expect(open().getLooks()).toEqual(looks.getLooks())
  expect(readFileSync(looks.avatarFileFor('agent/1')!)).toEqual(JPEG)

  looks.clearLookImage('agent/1', 'background')
  // For `me` the use makes no difference: the whole entry goes, and its avatar with it. That
  // leaves only the companion's avatar.
  looks.clearLookImage('me', 'background')
  expect([pictures().length, written().me]).toEqual([1, undefined])
  looks.forgetLook('agent/1')
  expect([pictures(), looks.avatarFileFor('agent/1')]).toEqual([[], null])
  expect(open().getLooks()).toEqual({ me: { avatar: null }, agents: {} })
})

test('a style changes only what it names, and alone its blur shows nothing', () => {
  const { looks, written } = looksFixture()
  // The blur is saved as 13 but not shown, as there is nothing yet to blur. It appears with the
  // accent in the next step.
  expect(looks.setLookStyle('ann', { blur: 12.6 }).agents).toEqual({})
  expect(looks.setLookStyle('ann', { accent: '#0f766e' }).agents.ann).toMatchObject({ accent: '#0f766e', blur: 13 })
  // Null takes the accent away and 99 is brought down to 40. The entry stays in the file though it
  // no longer shows.
  looks.setLookStyle('ann', { accent: null, blur: 99 })
  expect(written().agents).toEqual({ ann: { blur: 40 } })
})

test('what is no picture changes nothing', () => {
  const { looks, folder } = looksFixture()
  // The third case has data after its padding, the fourth has text under a PNG label, and the last
  // exceeds the avatar limit of 600,000 bytes by the length of `PNG`.
  const refusals = [
    ['me', 'background', png, 'Only a picture can be set for you.'],
    ['ann', 'avatar', 'data:image/gif;base64,AAAA', "That isn't a picture Tallowmere can use."],
    ['ann', 'avatar', `${png}=A`, "That isn't a picture Tallowmere can use."],
    ['ann', 'avatar', dataUrl('png', Buffer.from('<html>')), "That isn't a picture Tallowmere can use."],
    ['ann', 'avatar', 'data:image/png;base64,', 'The picture is empty.'],
    ['ann', 'avatar', dataUrl('png', Buffer.concat([PNG, Buffer.alloc(600_000)])), 'That picture is too large.'],
  ] as const
  for (const [target, use, url, reason] of refusals) {
    expect(() => looks.setLookImage(target, use, url)).toThrow(reason)
  }
  // Refusal comes before the first write, so neither a picture nor a `looks.json` is left behind.
  expect(readdirSync(folder)).toEqual([])
})

test('looks of an older version are understood, and names that lead out of the folder are not', () => {
  // Each entry loses only what can't be used: `ann` has a colour that moves to the accent, `bo`
  // loses the accent `red` but keeps its blur, and `cy` loses a path that climbs out of the
  // folder. `al` has nothing to show.
  const { looks, folder } = looksFixture({
    me: 'ann.png',
    agents: {
      al: null,
      ann: { background: { kind: 'color', color: '#123456' }, soften: 3 },
      bo: { background: { kind: 'image', file: 'bo.png' }, accent: 'red', blur: 2 },
      cy: { avatar: '../precious.png', accent: '#abcdef' },
    },
  })
  writeFileSync(join(folder, 'bo.png'), PNG)
  expect(looks.getLooks().agents).toEqual({
    ann: { avatar: null, accent: '#123456', background: null, blur: 14 },
    bo: { avatar: null, accent: null, background: png, blur: 2 },
    cy: { avatar: null, accent: '#abcdef', background: null, blur: 14 },
  })
})

test('a damaged file is put aside before the first change replaces it', () => {
  // Reading alone leaves the damaged file where it is; the change below is what moves it.
  const { looks, folder, written } = looksFixture('{"agents": {"ann"')
  expect(looks.getLooks().agents).toEqual({})
  looks.setLookStyle('bo', { accent: '#123456' })
  expect(written()).toEqual({ agents: { bo: { accent: '#123456' } } })
  const aside = readdirSync(folder).find(name => name.startsWith('looks-damaged-'))!
  expect(readFileSync(join(folder, aside), 'utf8')).toBe('{"agents": {"ann"')
})

test('while the file cannot be read or written, every picture stays', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { looks, open, path, pictures } = looksFixture()
  looks.setLookImage('ann', 'avatar', png)
  const kept = readFileSync(path)
  rmSync(path)
  // A folder at the path of the file makes both reading and replacing it fail. Removing the file
  // alone wouldn't do, as a missing file counts as an empty one.
  mkdirSync(join(path, 'in-the-way'), { recursive: true })

  // This instance still has the content in memory, so it fails only at the save, after the new
  // picture was written. `later` has no such copy and already fails at reading.
  expect(() => looks.setLookImage('ann', 'avatar', jpeg)).toThrow()
  const later = open()
  expect(later.getLooks().agents).toEqual({})
  expect(() => later.setLookImage('bo', 'avatar', jpeg)).toThrow("can't be read just now. Nothing was changed.")
  expect(() => later.forgetLook('ann')).toThrow('Nothing was changed.')
  // The picture of the failed save was removed again, and the one that the lost file named was
  // kept.
  expect(pictures()).toHaveLength(1)

  rmSync(path, { recursive: true })
  writeFileSync(path, kept)
  // The failed reading wasn't remembered, so the same instance finds the restored file.
  expect(later.getLooks()).toEqual(looks.getLooks())
  vi.restoreAllMocks()
})
