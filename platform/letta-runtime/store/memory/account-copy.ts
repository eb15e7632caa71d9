// Brings a clone and the account's copy of the memory, as it was last fetched, together. Nothing here reaches the account.
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { lutimes, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { git, gitBytes } from './git.ts'
import { isMerging } from './left-by-git.ts'
import { frontMatter, isIndex, textOf } from './memory-files.ts'

export const REMOTE_MAIN = 'refs/remotes/origin/main'

/** Longer than any line that a note would hold, so that a note about git's marks isn't taken for them. */
const MARK = 99
const CONTRADICTIONS = new RegExp(
  // Not ".*": the marks end as the note's lines do, and "." stops at a carriage return.
  `^<{${MARK}}[^\\n]*\\n([\\s\\S]*?)^\\|{${MARK}}[^\\n]*\\n([\\s\\S]*?)^={${MARK}}\\r?\\n([\\s\\S]*?)^>{${MARK}}[^\\n]*\\n`,
  'm',
)
const ANY_MARK = new RegExp(`^([<|=>])\\1{${MARK - 1}}(?!\\1)`, 'm')

interface Entry {
  mode: string
  sha: string
}
type Tree = Map<string, Entry>

/**
 * Merges what was fetched. What git can't merge is settled so that neither side loses a word: lines that both only added
 * all stay, and where they contradict each other the account's version becomes a note beside the file. Fails, and changes
 * nothing, while a change that nobody has committed is in the way.
 */
export async function mergeAccountCopy(folder: string): Promise<void> {
  // Nobody goes on with a merge that was left here.
  if (await isMerging(folder)) await git(folder, ['merge', '--abort'])
  const [here, there] = await Promise.all(['HEAD', REMOTE_MAIN].map(name => shaOf(folder, name)))
  // Refused when somebody has committed here since.
  await git(folder, ['merge', '-q', '--ff-only', await merged(folder, here!, there!)])
  await dateAsChanged(folder, `${here}..HEAD`)
}

/**
 * Git dates a file by when it arrived on this computer. A chat that wrote a note on another one would be told that it was
 * changed since.
 */
export async function dateAsChanged(folder: string, commits = 'HEAD'): Promise<void> {
  const log = await git(folder, ['log', '-c', '--name-only', '--format=%x00%ct', commits, '--'])
  const changed = new Map<string, number>()
  // The newest first.
  for (const commit of log.split('\0').slice(1)) {
    const [seconds, ...paths] = commit.split('\n').filter(Boolean)
    for (const path of paths) if (!changed.has(path)) changed.set(path, Number(seconds))
  }
  // Some are no longer there.
  for (const [path, time] of changed) await lutimes(join(folder, path), time, time).catch(() => {})
}

const shaOf = async (folder: string, name: string) => (await git(folder, ['rev-parse', '--verify', name])).trim()

/** The commit that has both. It is made beside the work tree, so that nobody ever reads git's marks in a note. */
async function merged(folder: string, here: string, there: string): Promise<string> {
  const base = (await git(folder, ['merge-base', here, there])).trim()
  if (base === here) return there
  // Fails on a contradiction, and before git 2.38.
  const tree = await git(folder, ['merge-tree', '--write-tree', '--no-messages', here, there]).catch(() => null)
  return tree ? commit(folder, tree.trim(), [here, there]) : settled(folder, base, here, there)
}

async function settled(folder: string, base: string, here: string, there: string): Promise<string> {
  const [before, mine, theirs] = await Promise.all([base, here, there].map(sha => filesOf(folder, sha)))
  const scratch = join(folder, '.git', `merging-${randomUUID()}`)
  await mkdir(scratch)
  try {
    const result: Tree = new Map()
    const others: [path: string, entry: Entry][] = []
    for (const path of new Set([...mine!.keys(), ...theirs!.keys()])) {
      const [old, own, other] = [before!, mine!, theirs!].map(tree => tree.get(path))
      if (same(own, other) || same(old, other)) put(result, path, own)
      else if (same(old, own)) put(result, path, other)
      // Deleted on one side, and changed on the other.
      else if (!own || !other) put(result, path, own ?? other)
      else {
        const { sha, isWhole } = await mergeFile(folder, path, scratch, old, own, other)
        result.set(path, { mode: own.mode, sha })
        if (!isWhole) others.push([path, { mode: other.mode, sha: await otherVersion(folder, path, own, other) }])
      }
    }
    // A file here, and a folder of the same name there.
    for (const path of [...result.keys()].flatMap(foldersOf)) {
      const file = result.get(path)
      if (file) others.push([path, file])
      result.delete(path)
    }
    const kept = others.map(([path, entry]) => {
      const name = freeName(folder, path, result)
      result.set(name, entry)
      return name
    })
    return await commit(folder, await storeTree(folder, join(scratch, 'index'), result), [here, there], kept)
  } finally {
    await rm(scratch, { recursive: true, force: true })
  }
}

async function filesOf(folder: string, commit: string): Promise<Tree> {
  const lines = (await git(folder, ['ls-tree', '-r', '-z', '--full-tree', commit])).split('\0').filter(Boolean)
  return new Map(
    lines.map(line => {
      const [mode, , sha] = line.split(/[ \t]/, 3) as [string, string, string]
      return [line.slice(line.indexOf('\t') + 1), { mode, sha }]
    }),
  )
}

const same = (one: Entry | undefined, other: Entry | undefined) => one?.sha === other?.sha && one?.mode === other?.mode

function put(tree: Tree, path: string, entry: Entry | undefined): void {
  if (entry) tree.set(path, entry)
}

/** "a/b/c.md" lies in "a" and "a/b". */
const foldersOf = (path: string) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))

/** `isWhole`: everything that the account's version says is in the merged file. Where they contradict, this side's stays. */
async function mergeFile(
  folder: string,
  path: string,
  scratch: string,
  old: Entry | undefined,
  own: Entry,
  other: Entry,
): Promise<{ sha: string; isWhole: boolean }> {
  if (own.sha === other.sha) return { sha: own.sha, isWhole: true }
  const versions = await Promise.all([own, old, other].map(entry => entry && blob(folder, entry)))
  // Two new notes of one name are two notes, two new indexes are one. Links and what is no text can't be merged.
  if (!old && isIndex(path)) versions[1] = Buffer.alloc(0)
  if (!versions.every(bytes => bytes && textOf(bytes) !== null) || !/^100/.test(own.mode) || !/^100/.test(other.mode)) {
    return { sha: own.sha, isWhole: false }
  }
  const files = ['own', 'old', 'other'].map(name => join(scratch, name))
  await Promise.all(files.map((file, index) => writeFile(file, versions[index]!)))
  await git(folder, ['merge-file', '--diff3', `--marker-size=${MARK}`, ...files]).catch(error => {
    // It ends with the number of contradictions.
    if (!(error.status > 0 && error.status < 128)) throw error
  })
  let isWhole = true
  const parts = (await readFile(files[0]!, 'utf8')).split(CONTRADICTIONS)
  let text = parts[0]!
  for (let at = 1; at < parts.length; at += 4) {
    const [mine, former, theirs, rest] = parts.slice(at, at + 4) as [string, string, string, string]
    const both = bothSay(linesOf(former), linesOf(mine), linesOf(theirs))
    isWhole &&= both !== null
    text += (both?.map(line => `${line}\n`).join('') ?? mine) + rest
  }
  // Whatever wasn't understood is no text for a note: both versions stay as they are.
  if (ANY_MARK.test(text)) return { sha: own.sha, isWhole: false }
  return { sha: await store(folder, text), isWhole }
}

const linesOf = (text: string) => text.split('\n').slice(0, -1)

/** Everything that both say now, unless both took something away or rewrote it: then null. */
function bothSay(former: string[], mine: string[], theirs: string[]): string[] | null {
  const [own, other] = [addedTo(former, mine), addedTo(former, theirs)]
  if (own && other) return own.flatMap((added, at) => [...joined(added, other[at]!), ...former.slice(at, at + 1)])
  const [above, ...below] = own ?? other ?? []
  return above ? [...above, ...(own ? theirs : mine), ...below.flat()] : null
}

/** What was added above each former line and below the last; null when one of them is gone. */
function addedTo(former: string[], now: string[]): string[][] | null {
  const added: string[][] = []
  let from = 0
  for (const line of former) {
    const at = now.indexOf(line, from)
    if (at < 0) return null
    added.push(now.slice(from, at))
    from = at + 1
  }
  return [...added, now.slice(from)]
}

/** What both begin with stands there once. */
function joined(mine: string[], theirs: string[]): string[] {
  const differs = theirs.findIndex((line, index) => line !== mine[index])
  return differs < 0 ? mine : [...mine, ...theirs.slice(differs)]
}

/** A note says itself what it is; anything else stays as it was. */
async function otherVersion(folder: string, path: string, own: Entry, other: Entry): Promise<string> {
  const text = textOf(await blob(folder, other))
  if (!path.endsWith('.md') || text === null) return other.sha
  const front = frontMatter(text)
  const ownFront = frontMatter(textOf(await blob(folder, own)) ?? '')
  const isSameFront = JSON.stringify(front?.fields) === JSON.stringify(ownFront?.fields)
  const about = `The other version of ${path}, which was changed on two computers at once. Take over what is missing there, then delete this note.`
  const name = `${posix.basename(path, '.md')} (other version)`
  return store(folder, `---\nname: ${name}\ndescription: ${about}\n---\n\n${front && isSameFront ? front.body : text}`)
}

/** "tea.md" leaves "tea-other-version.md". Names that differ in their case alone are one file on many disks. */
function freeName(folder: string, path: string, tree: Tree): string {
  const { dir, name, ext } = posix.parse(path)
  const taken = new Set(
    [...tree.keys()].flatMap(other => [other, ...foldersOf(other)]).map(other => other.toLowerCase()),
  )
  for (let number = 1; ; number++) {
    const free = posix.join(dir, `${name}-other-version${number > 1 ? `-${number}` : ''}${ext}`)
    if (!taken.has(free.toLowerCase()) && !existsSync(join(folder, free))) return free
  }
}

async function storeTree(folder: string, index: string, tree: Tree): Promise<string> {
  const env = { GIT_INDEX_FILE: index }
  const input = [...tree].map(([path, { mode, sha }]) => `${mode} ${sha}\t${path}\0`).join('')
  await git(folder, ['update-index', '-z', '--index-info'], { env, input })
  return (await git(folder, ['write-tree'], { env })).trim()
}

async function commit(folder: string, tree: string, parents: string[], kept: string[] = []): Promise<string> {
  const subject = 'Bring together what was changed on two computers'
  const message = kept.length > 0 ? `${subject}\n\nOther versions are kept in:\n${kept.join('\n')}` : subject
  const both = parents.flatMap(parent => ['-p', parent])
  return (await git(folder, ['commit-tree', tree, ...both, '-m', message])).trim()
}

const blob = (folder: string, { sha }: Entry) => gitBytes(folder, ['cat-file', 'blob', sha])

const store = async (folder: string, text: string) =>
  (await git(folder, ['hash-object', '-w', '--no-filters', '--stdin'], { input: text })).trim()
