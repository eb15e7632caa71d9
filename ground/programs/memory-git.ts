// How git works in a memory. Its repository may come from anywhere, and a misled companion writes into it. What its settings
// name would be run with the person's rights at the next commit: filters, merge drivers, hooks and the like. Git has no
// switch that leaves a repository's settings out, so each that names a program is overruled.
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'

type Settings = [name: string, value: string][]

/** A memory that was moved over from an earlier Windows still belongs to that one's user, and git would refuse it. */
const WHOEVER_OWNS_IT = ['-c', 'safe.directory=*']

/** Before every command. One that may write needs `againstPrograms` beside it. */
export const MEMORY_GIT = [
  ...WHOEVER_OWNS_IT,
  ...[
    // Many people have hooks for all their repositories, and one that looks for keys in code would refuse conversations.
    'core.hooksPath=/dev/null',
    // Git for Windows comes set to convert line ends, and some people have all their files converted.
    'core.autocrlf=false',
    'core.attributesFile=',
    'core.fsmonitor=false',
    // What somebody is writing in a note isn't mixed with what comes from the account.
    'merge.autoStash=false',
    // A signature is made and checked by a program of the repository's choice, and a repository inside it has its own.
    'commit.gpgSign=false',
    'log.showSignature=false',
    'merge.verifySignatures=false',
    'diff.submodule=short',
    // Either would start a program to fetch what the repository lacks.
    'protocol.ext.allow=never',
    'protocol.git.allow=never',
    // A note is on the disk before it counts as saved, and so is its commit: a power cut would break the repository else.
    'core.fsync=added,reference',
    // Else the commit that finds too many files packs them: its note waits for that, and a quit comes before its end.
    'maintenance.auto=false',
  ].flatMap(setting => ['-c', setting]),
]

/** The names as git lists them: in small letters but for what stands between the first and the last dot. */
const OVERRULED: [name: RegExp, value: string, instead?: string][] = [
  [/^filter\..*\.(?:clean|smudge|process)$/s, ''],
  [/^filter\..*\.required$/s, 'false'],
  [/^merge\..*\.driver$/s, 'git merge-file --marker-size=%L %A %O %B'],
  [/^hook\..*\.(?:command|event)$/s, 'false', 'enabled'],
  [/^credential\.(?:.*\.)?helper$/s, ''],
  [/^remote\..*\.uploadpack$/s, 'git-upload-pack'],
  [/^remote\..*\.receivepack$/s, 'git-receive-pack'],
  [/^core\.sshcommand$/, 'ssh'],
  [/^core\.askpass$/, ''],
  [/^core\.alternaterefscommand$/, 'true'],
  [/^gc\.recentobjectshook$/, '0', 'auto'],
]

/** A line of a repository's settings as git makes them anew, or as a companion's name is added. */
const HARMLESS =
  /^(?:\[(?:core|user)\]|\t(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|symlinks|precomposeunicode|name|email) = [^\\]*|)$/

const known = new Map<string, { mark: string; settings: Settings }>()

/** What has to be set against the settings of the folder's repository. */
export async function againstPrograms(folder: string, env: NodeJS.ProcessEnv): Promise<Settings> {
  const mark = await markOfSettings(folder)
  const before = known.get(folder)
  if (mark !== null && before?.mark === mark) return before.settings
  const names = mark !== null && (await areHarmless(folder)) ? [] : await settingsIn(folder, env)
  const settings = names.flatMap(name =>
    OVERRULED.filter(([pattern]) => pattern.test(name)).map(([, value, instead]): Settings[number] => [
      instead ? name.replace(/[^.]*$/, instead) : name,
      value,
    ]),
  )
  // One that is put together from other files may change without a trace.
  const isAlone = !names.some(name => /^include|^extensions\.worktreeconfig$/.test(name))
  if (mark !== null && isAlone) known.set(folder, { mark, settings })
  else known.delete(folder)
  return settings
}

/** Changes with the settings; null where they can't be told by one file. */
async function markOfSettings(folder: string): Promise<string | null> {
  // Names another repository, whose settings count instead.
  if (existsSync(join(folder, '.git/commondir'))) return null
  return await stat(join(folder, '.git/config'), { bigint: true }).then(
    ({ ino, size, mtimeNs, ctimeNs }) => [ino, size, mtimeNs, ctimeNs].join(),
    () => null,
  )
}

/** Most are, and reading them costs less than asking git. */
const areHarmless = async (folder: string) =>
  (await readFile(join(folder, '.git/config'), 'utf8')).split('\n').every(line => HARMLESS.test(line))

/** Those of the repository itself; what the person has set for all of theirs is theirs. */
async function settingsIn(folder: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  const args = [...WHOEVER_OWNS_IT, 'config', '--list', '--includes', '--show-scope', '--name-only', '-z']
  const { stdout } = await promisify(execFile)('git', args, {
    cwd: folder,
    env,
    windowsHide: true,
    maxBuffer: 16 * 1024 * 1024,
  })
  const listed = stdout.split('\0')
  return listed.filter((_, at) => at % 2 === 1 && ['local', 'worktree'].includes(listed[at - 1]!))
}

/** As git takes them from its environment, behind those that are there already. */
export function asEnvironment(settings: Settings, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const before = Number(env.GIT_CONFIG_COUNT) || 0
  return {
    ...Object.fromEntries(
      settings.flatMap(([name, value], at) => [
        [`GIT_CONFIG_KEY_${before + at}`, name],
        [`GIT_CONFIG_VALUE_${before + at}`, value],
      ]),
    ),
    GIT_CONFIG_COUNT: `${before + settings.length}`,
  }
}
