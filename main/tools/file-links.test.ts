import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { shell } from 'electron'
import { beforeEach, expect, type MockInstance, test, vi } from 'vitest'
import { filePathFromLink, openFileLink, placesOf } from './file-links.ts'
import { mediaFolder } from './media-folder.fixture.ts'

let openPath: MockInstance<typeof shell.openPath>
let showItemInFolder: MockInstance<typeof shell.showItemInFolder>

beforeEach(() => {
  openPath = vi.spyOn(shell, 'openPath').mockResolvedValue('')
  showItemInFolder = vi.spyOn(shell, 'showItemInFolder').mockReturnValue()
})

test.each([
  [' /home/ann/a.md ', '/home/ann/a.md'],
  ['C:\\Users\\a.md', 'C:\\Users\\a.md'],
  ['FILE:///home/ann/a%20b.md', '/home/ann/a b.md'],
  ['file:///C:/a.md', 'C:/a.md'],
  ['#letta-sandbox-download//root/downloads/report.pdf', '/root/downloads/report.pdf'],
  ['Letta-Sandbox-Download/report.pdf', '/report.pdf'],
  ['https://example.org/a.md', undefined],
  ['a.md', undefined],
  ['\\a.md', undefined],
  ['\\\\server\\share\\a.md', undefined],
  ['//server/share/a.md', undefined],
  ['file://server/share/a.md', undefined],
  ['file:////server/share/a.md', undefined],
  ['letta-sandbox-download/\\server\\a.md', undefined],
  ['file:///a%ZZ', undefined],
  ['file:///a%00.md', undefined],
])('the link %j names %j', (link, path) => {
  expect(filePathFromLink(link)).toBe(path)
})

test.each([
  ['linux', '/a%20b.md', '/home', ['/a%20b.md', '/a b.md']],
  ['darwin', 'C:/a.md', '/home', ['/home/C:/a.md']],
  ['win32', 'C:/a.md', 'D:\\work', ['C:/a.md']],
  ['win32', '/notes/a.md', 'D:\\work', ['\\notes\\a.md', 'D:\\work\\notes\\a.md']],
] as const)('on %s %j, named in %j, is looked for at %j', (platform, path, folder, places) => {
  expect(placesOf(path, folder, platform)).toEqual(places)
})

test('a document opens in its program, anything else is shown in its folder', async () => {
  const { folder, file } = mediaFolder()
  const opened = async (path: string, link = path) => {
    expect(await openFileLink(link, null)).toEqual({ opened: true, path, message: null })
  }
  const report = file('Bericht für Ann.PDF')
  await opened(report)
  await opened(report, pathToFileURL(report).href)
  await opened(report, encodeURI(report))
  expect([openPath.mock.calls, showItemInFolder.mock.calls]).toEqual([Array(3).fill([report]), []])

  const page = file('page.html')
  symlinkSync(page, join(folder, 'harmless.pdf'))
  await opened(page, join(folder, 'harmless.pdf'))
  openPath.mockResolvedValue('No program opened it.')
  await opened(report)
  expect([openPath.mock.calls.length, showItemInFolder.mock.calls]).toEqual([4, [[page], [report]]])
})

test('the person is told why nothing was opened', async () => {
  const { folder } = mediaFolder()
  mkdirSync(join(folder, 'folder'))
  symlinkSync('//server/share', join(folder, 'away'))
  const messageOf = async (link: string, reachSandbox?: () => never) => {
    const { opened, message } = await openFileLink(link, folder, { reachSandbox })
    expect(opened).toBe(false)
    return message
  }
  const refuse = () => {
    throw new Error('No sandbox here.')
  }
  expect(await messageOf('a.md')).toBe("That link isn't a file.")
  expect(await messageOf(join(folder, 'away', 'a.md'))).toBe('Only files on this computer can be opened.')
  for (const missing of [join(folder, 'gone.md'), join(folder, 'folder'), 'C:\\gone.md']) {
    expect(await messageOf(missing, refuse)).toContain(`That file (${missing}) isn't on this computer: your agent's`)
  }
  expect(await messageOf('#letta-sandbox-download/root/gone.pdf', refuse)).toBe(
    "Couldn't download /root/gone.pdf from your agent's Cloud sandbox: No sandbox here.",
  )
  expect([openPath, showItemInFolder].some(({ mock }) => mock.calls.length > 0)).toBe(false)
})
