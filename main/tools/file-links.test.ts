import { mkdirSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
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
  ['a.md', 'a.md'],
  ['~/a.md', `${homedir()}/a.md`],
  ['notes/a%20b.md:12', 'notes/a%20b.md:12'],
  ['a.md:12', 'a.md:12'],
  ['tel:12', undefined],
  ['#a', undefined],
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
  ['linux', 'a.md#L3-L9', '/home', ['/home/a.md#L3-L9', '/home/a.md']],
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
  await opened(report, `${report}:12`)
  const work = join(folder, 'my work ü')
  mkdirSync(work)
  await opened(work, encodeURI(work))
  expect([openPath.mock.calls, showItemInFolder.mock.calls]).toEqual([[...Array(4).fill([report]), [work]], []])
  expect(await openFileLink('my%20work%20%C3%BC', folder)).toMatchObject({ opened: true, path: work })
  openPath.mockClear()

  const page = file('page.html')
  symlinkSync(page, join(folder, 'harmless.pdf'))
  await opened(page, join(folder, 'harmless.pdf'))
  openPath.mockResolvedValue('No program opened it.')
  await opened(report)
  mkdirSync(join(folder, 'Program.app'))
  await opened(join(folder, 'Program.app'))
  expect([openPath.mock.calls, showItemInFolder.mock.calls]).toEqual([
    [[report]],
    [[page], [report], [join(folder, 'Program.app')]],
  ])
})

test('the person is told why nothing was opened', async () => {
  const { folder } = mediaFolder()
  symlinkSync('//server/share', join(folder, 'away'))
  const messageOf = async (link: string, reachSandbox?: () => never) => {
    const { opened, message } = await openFileLink(link, folder, { reachSandbox })
    expect(opened).toBe(false)
    return message
  }
  const refuse = () => {
    throw new Error('No sandbox here.')
  }
  expect(await messageOf('https://a.example')).toBe("That link isn't a file.")
  expect(await messageOf('my%20notes.md')).toBe("That file (my notes.md) wasn't found in the working folder.")
  expect(await messageOf(join(folder, 'away', 'a.md'))).toBe('Only files on this computer can be opened.')
  for (const missing of [join(folder, 'gone.md'), 'C:\\gone.md']) {
    expect(await messageOf(missing, refuse)).toContain(`That file (${missing}) isn't on this computer: your agent's`)
    expect(await messageOf(missing)).toBe(
      `That file (${missing}) isn't on this computer. It may have been moved, renamed or deleted.`,
    )
  }
  expect(await messageOf('#letta-sandbox-download/root/gone.pdf', refuse)).toBe(
    "Couldn't download /root/gone.pdf from your agent's Cloud sandbox: No sandbox here.",
  )
  expect([openPath, showItemInFolder].some(({ mock }) => mock.calls.length > 0)).toBe(false)
})
