// Git doesn't wait for the disk unless it is told to, and not every program that commits here tells it. So a power cut may
// leave its newest objects or its index empty, and then no git command works any more. The notes themselves are whole.
import { glob, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { nullWhenMissing } from '../../../../ground/error-code.ts'
import { messageOf } from '../../../../ground/message-of.ts'
import { git, gitSays } from './git.ts'

const BROKEN =
  /is empty$|is corrupt|file corrupt|smaller than expected|bad signature|bad object|could not parse HEAD|unable to read tree|appears to be broken|reference broken/m

export const isBroken = (error: unknown) => BROKEN.test(messageOf(error))

/** Goes back to the newest commit that is whole, and commits what lies in the folder now. False when nothing was broken. */
export async function mendRepository(folder: string, identity: Record<string, string>): Promise<boolean> {
  const repository = join(folder, '.git')
  const works = (...args: string[]) =>
    git(folder, args).then(
      () => true,
      () => false,
    )
  const isWhole = (commit: string) => works('rev-list', '--objects', '--count', commit, '--')
  if ((await isWhole('HEAD')) && (await works('ls-files'))) return false

  for await (const name of glob(['objects/[0-9a-f][0-9a-f]/[0-9a-f]*', 'refs/**/*'], { cwd: repository })) {
    const file = join(repository, name)
    const found = await stat(file)
    if (found.isFile() && found.size === 0) await rm(file)
  }
  const log = (await readFile(join(repository, 'logs/HEAD'), 'utf8').catch(nullWhenMissing)) ?? ''
  const commits = [...log.matchAll(/^\w+ (\w+) /gm)].map(([, commit]) => commit!).reverse()
  let whole: string | undefined
  for (const commit of new Set(commits)) if (!whole && (await isWhole(commit))) whole = commit
  if (!whole) return false
  await git(folder, ['update-ref', 'HEAD', whole])
  for (const ref of (await git(folder, ['for-each-ref', '--format=%(refname)'])).split('\n').filter(Boolean)) {
    if (!(await isWhole(ref))) await git(folder, ['update-ref', '-d', ref])
  }
  // It names the commits that are lost, for which later git commands would stumble over it.
  await rm(join(repository, 'logs'), { recursive: true, force: true })
  await git(folder, ['read-tree', 'HEAD'])
  await git(folder, ['add', '-A'])
  const isSaved = await gitSays(folder, ['diff', '--cached', '--quiet'])
  const message = 'Keep the notes whose commits a power cut has lost'
  if (!isSaved) await git(folder, ['commit', '-q', '-m', message], { env: identity })
  return true
}
