/*
 * Runs RecoveryGitHistory against real git repositories in temporary folders. One helper makes a
 * past and bundles it, another makes a folder of files that git would tend to alter. The tests
 * import a bundle at most once, finalize once, and then ask git itself what the commit holds. The
 * refusals cover damaged bundles and folders changed between construction and finalizing.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, linkSync, mkdirSync, readdirSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { writeFile } from '../backup/fixture/store.ts'
import { RecoveryGitHistory } from './git-history.ts'

// Many git processes and thousands of files would not reliably fit into the five seconds that
// vitest grants by default.
vi.setConfig({ testTimeout: 60_000 })

/**
 * With only PATH in the environment there is no HOME to lead git to a personal configuration, so
 * name and address are given here. The output stays raw bytes, which bundles and line endings
 * need.
 */
const run = (cwd: string, args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd, env: { PATH: process.env.PATH } })
const git = (cwd: string, ...args: string[]) => run(cwd, args).toString().trim()

/**
 * Two commits, the second one empty, so that v1 and HEAD differ. The file gone.md exists only in
 * this past and not in the memory folder.
 */
function past(format = 'sha1') {
  const folder = temporaryFolder({ 'gone.md': 'Old' })
  git(folder, 'init', '-q', '-b', 'main', `--object-format=${format}`)
  git(folder, 'add', '.')
  git(folder, 'commit', '-qm', 'First')
  git(folder, 'tag', 'v1')
  git(folder, 'commit', '-qm', 'Second', '--allow-empty')
  // The dash sends the bundle to standard output, so it is returned as bytes and leaves no file.
  const bundle = (what = '--all') => run(folder, ['bundle', 'create', '-q', '-', what])
  return { head: git(folder, 'rev-parse', 'HEAD'), bundle }
}

function memory() {
  // The attribute "* text" would have an ordinary git add turn CRLF into LF. The space, the umlaut
  // and the empty file test the handling of names and sizes.
  const parent = temporaryFolder({ 'memory/a.md': 'A\r\n', 'memory/ä b/empty': '', 'memory/.gitattributes': '* text' })
  return { parent, root: join(parent, 'memory') }
}

test.each(['sha1', 'sha256'])(
  'a bundle (%s) becomes the past of one commit with the files as they lie',
  async format => {
    const { head, bundle } = past(format)
    const { parent, root } = memory()
    // The listing below still expects 100644 for this file: the executable bit does not enter the
    // commit.
    chmodSync(join(root, 'a.md'), 0o755)
    git(root, 'init', '-q')
    const history = new RecoveryGitHistory(root)
    await history.importBundle(bundle())
    await expect(history.importBundle(bundle())).rejects.toThrow('Git recovery already imported or finalized')
    await history.finalize()
    await expect(history.finalize()).rejects.toThrow('Git recovery already finalized')

    expect([history.ancestry, git(root, 'rev-parse', 'recovered^')]).toEqual([head, head])
    // The old refs are kept under a prefix of their own, HEAD included, so recovered is the only
    // branch.
    expect(git(root, 'for-each-ref', '--format=%(refname)').split('\n')).toEqual([
      'refs/heads/recovered',
      ...['HEAD', 'heads/main', 'tags/v1'].map(name => `refs/recovery/original/${name}`),
    ])
    // The blob ids are cut out because they differ between sha1 and sha256. With -z, names come
    // unquoted and end in a zero byte, so the umlaut can be compared as it is.
    const listing = git(root, 'ls-tree', '-rz', 'HEAD').replace(/ blob \w+/g, '')
    expect(listing).toBe('100644\t.gitattributes\0' + '100644\ta.md\0' + '100644\tä b/empty\0')
    expect(run(root, ['show', 'HEAD:a.md']).toString()).toBe('A\r\n')
    expect(existsSync(join(root, 'gone.md'))).toBe(false)
    // The .git that was there before is not lost: it lies beside the folder under a new name.
    expect(readdirSync(parent)).toEqual(['memory', expect.stringMatching(/^recovery-bootstrap-git-/)])
  },
)

test('without a bundle the commit has no parent, also of more files than go to git at once', async () => {
  const root = join(temporaryFolder(), 'memory')
  // Contents repeat from number 4000 on: 4000.md holds "0" like 0.md. So 1002 of the 5002 files
  // share a blob with an earlier one.
  for (let number = 0; number < 5002; number++) writeFile(join(root, `${number}.md`), `${number % 4000}`)
  await new RecoveryGitHistory(root).finalize()
  expect(git(root, 'log', '--format=%an%n%b')).toBe(
    'Tallowmere Recovery\nOriginal ancestry: unavailable (no Git bundle)\nSee recovery-archives/provenance.json for snapshot identity.',
  )
  // Empty output means that commit, index and files agree, so no file was lost between batches.
  expect(git(root, 'status', '--porcelain')).toBe('')
})

test('a bundle that is partial, damaged or without HEAD is refused', async () => {
  const { bundle } = past()
  // In order: a header with nothing after it; a range that needs the commit of v1; a branch
  // without HEAD; a pack cut short by 30 bytes; and a ref name that climbs out of refs. That last
  // name is as long as the one it replaces, and latin1 maps each byte to one character, so the
  // pack stays intact.
  const cases: [Buffer, string | RegExp][] = [
    [Buffer.from('# v2 git bundle\n'), 'Invalid Git bundle header'],
    [bundle('v1..HEAD'), 'Recovery requires a complete Git bundle without prerequisites'],
    [bundle('main'), 'Git bundle does not identify its original HEAD commit'],
    [bundle().subarray(0, -30), /index-pack/],
    [Buffer.from(bundle().toString('latin1').replace('tags/v1', '../../x'), 'latin1'), /invalid ref format/],
  ]
  for (const [bytes, message] of cases) {
    await expect(new RecoveryGitHistory(memory().root).importBundle(bytes)).rejects.toThrow(message)
  }
})

// Each change is made after the constructor has run, so it is finalize that has to notice it.
test.each<[string, (root: string) => void]>([
  ['Unsafe recovery Git tree: link', root => symlinkSync('/etc', join(root, 'link'))],
  ['Unsafe recovery Git file: a.md', root => linkSync(join(root, 'a.md'), join(root, '..', 'twin'))],
  // Git would leave it out of the commit, and succeed.
  ['Unsafe recovery Git file: ä b/GIT~1/c.md', root => writeFile(join(root, 'ä b/GIT~1/c.md'), 'C')],
  [
    'Recovery Git scaffold was replaced',
    root => {
      // The new .git has the same path and is just as empty, so neither path nor content gives the
      // exchange away.
      renameSync(join(root, '.git'), join(root, '..', 'former'))
      mkdirSync(join(root, '.git'))
    },
  ],
])('%s', async (message, spoil) => {
  const { root } = memory()
  mkdirSync(join(root, '.git'))
  const history = new RecoveryGitHistory(root)
  spoil(root)
  await expect(history.finalize()).rejects.toThrow(message)
  // The refusal comes before anything is written into .git.
  expect(readdirSync(join(root, '.git'))).toEqual([])
})
