// What a skill's SKILL.md says about itself.
import type { SkillNeeds } from '../../../bridge/requests/skills.ts'
import { splitFront } from '../../../ground/notes/front-block.ts'
import { frontFields } from '../../../ground/notes/front-matter.ts'

const MOST_NAMES = 6
/**
 * Tested before a line is added, so the text can run over by part of that line.
 */
const LONGEST_SETUP = 1200

/** On every computer, or no programs at all. */
const NOT_PROGRAMS = new Set([
  ...['cd', 'ls', 'cat', 'echo', 'rm', 'cp', 'mv', 'mkdir', 'grep', 'find', 'sed', 'awk', 'curl', 'git'],
  ...['node', 'npm', 'npx', 'python', 'python3', 'pip', 'bash', 'sh', 'true', 'false'],
  ...['json', 'yaml', 'md', 'png', 'jpg', 'html', 'css', 'js', 'ts'],
])
const FILE_NAME = /\.(?:md|json|yml|yaml|png|txt|py|js|ts)$/
/**
 * A name has 2 to 41 characters and must stand in backticks, or ordinary words after `use` would
 * count.
 */
const USED_PROGRAM = /\b(?:use|uses|using|via|run|runs|install|require|requires)\s+(?:the\s+)?`([a-z\d][\w.-]{1,40})`/gi
const NAMED_PROGRAM = /`([a-z\d][\w.-]{1,40})`\s+(?:CLI|command|tool|binary)\b/gi
/**
 * Something must come before the ending: `A_KEY` matches, `KEY` alone and `MY_KEYS` don't.
 */
const SECRET = /\b[A-Z][A-Z\d]*(?:_[A-Z\d]+)*_(?:KEY|TOKEN|SECRET)\b/g

/**
 * The hash marks are optional, so a plain line `Install` opens a section too. The check at the end
 * keeps out `Installing`.
 */
const SETUP_LINE = /^\s*(?:#{1,4}\s+)?(?:Setup|Set up \(once\)|Requirements|Prerequisites|Install|Installation)(?!\w)/i
const HEADING = /^\s*#{1,4}\s/
/** Neither indented, nor an item of a list, nor code. */
const PROSE = /^[^\s\-*\d`]/

/**
 * An empty field becomes undefined rather than an empty string, so that a caller's default values
 * take effect.
 */
export function readFrontmatter(text: string): { name?: string; description?: string } {
  const fields = frontFields(splitFront(text)?.block ?? '')
  return { name: fields.get('name') || undefined, description: fields.get('description') || undefined }
}

/** A guess from how people write; a skill has no field for it. */
export function readSkillNeeds(markdown: string): SkillNeeds {
  // Front matter is left out, so a program named only in the description isn't counted. A text
  // without front matter is searched whole.
  const body = splitFront(markdown)?.body ?? markdown
  const programs = [...body.matchAll(USED_PROGRAM), ...body.matchAll(NAMED_PROGRAM)]
    .map(([, name]) => name!.toLowerCase())
    .filter(name => !NOT_PROGRAMS.has(name) && !FILE_NAME.test(name))
  return { programs: firstFew(programs), secrets: firstFew(body.match(SECRET) ?? []), setup: setupSection(body) }
}

/**
 * A Set keeps the order of first appearance, so the limit drops the names found last.
 */
const firstFew = (names: string[]) => [...new Set(names)].slice(0, MOST_NAMES)

function setupSection(body: string): string | null {
  const lines = body.split(/\r?\n/)
  const start = lines.findIndex(line => SETUP_LINE.test(line))
  if (start < 0) return null
  let gathered: string | undefined
  for (const line of lines.slice(start + 1)) {
    if (HEADING.test(line)) break
    // The first line after the heading is taken even if it is prose, such as `Get it:`. After
    // that, prose ends the section, while blank lines, list items, indented lines and code go on.
    if (gathered !== undefined && (PROSE.test(line) || gathered.length >= LONGEST_SETUP)) break
    gathered = gathered === undefined ? line : `${gathered}\n${line}`
  }
  return gathered?.trim() || null
}
