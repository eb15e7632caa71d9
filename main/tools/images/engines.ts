// How each of the two programs is asked for a picture.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf } from '../../../ground/is-record.ts'
import {
  grokProgram,
  grokStatus,
  type ImageComputer,
  resolveCodex,
} from '../../providers/image-setup/image-programs.ts'
import type { CommandLine } from '../../system/programs/child-programs.ts'

export type Engine = 'codex' | 'grok'

/**
 * The Codex instruction asks for this name, and the generation looks for it in its folder before
 * it searches for other new images.
 */
export const ASKED_PICTURE = 'result.png'
/**
 * For a model without a numeric priority. Lower numbers come first, so it sorts behind one with
 * priority 5.
 */
const LAST_PRIORITY = 999

export interface Order {
  engine: Engine
  prompt: string
  log(what: string): void
}

/** Fails when the program isn't set up. */
export const engineLine = (computer: ImageComputer, order: Order, folder: string): CommandLine => ({
  ...(order.engine === 'codex' ? codexLine(computer, order, folder) : grokLine(computer, order, folder)),
  cwd: folder,
})

function codexLine(computer: ImageComputer, { prompt, log }: Order, folder: string): CommandLine {
  const program = resolveCodex(computer)
  if (!program) {
    throw new Error(
      "ChatGPT images aren't set up yet. In Tallowmere, open Connectors and choose “Set up image generation” on the ChatGPT card.",
    )
  }
  // The folder is the generation's own temporary one, so a file of this name in it comes from this
  // order.
  const instruction = `Use image_gen.imagegen to generate one image of: ${prompt}\nSave the PNG to ${join(folder, ASKED_PICTURE)} and report its path.`
  const model = codexModel(computer)
  if (model) log(`using Codex model ${model}`)
  const exec = model ? ['exec', '-m', model] : ['exec']
  // A fresh temporary folder is no Git repository, which Codex would otherwise refuse to work in.
  // The sandbox lets it write there.
  const sandbox = ['--skip-git-repo-check', '--sandbox', 'workspace-write', '--add-dir', folder]
  const args = [...program.prefix, ...exec, ...sandbox, '-o', join(folder, 'result.txt'), '--', instruction]
  return { command: program.command, args, env: program.env }
}

/**
 * Names no file to save to, unlike the Codex line, so its picture is usually found by comparing
 * the images before and after the run.
 */
function grokLine(computer: ImageComputer, { prompt }: Order, folder: string): CommandLine {
  const program = grokProgram(computer)
  const { installed, signedIn } = grokStatus(computer)
  if (!installed) throw new Error("Grok isn't installed. Install the Grok CLI, then sign in with `grok login`.")
  if (!signedIn) throw new Error(`Grok isn't signed in. Open a terminal and run: "${program.command}" login`)
  const instruction = `Use image_gen to generate one image of: ${prompt}\nReport its path.`
  const args = ['-p', instruction, '--cwd', folder, '--output-format', 'json', '--always-approve', '--max-turns', '4']
  return { ...program, args }
}

/** Codex refuses to work when its configuration names a model that the account no longer has. */
function codexModel(computer: ImageComputer): string | undefined {
  const { models } = codexRecord(computer, 'models_cache.json')
  const priority = (model: Record<string, unknown>) =>
    typeof model.priority === 'number' ? model.priority : LAST_PRIORITY
  // The cache is another program's file, so its shape is checked entry by entry; even a null entry
  // is only skipped.
  const listed = (Array.isArray(models) ? models : [])
    .filter(model => typeof model?.slug === 'string' && model.visibility === 'list')
    .sort((a, b) => priority(a) - priority(b))
    .map(({ slug }): string => slug)
  // Only blanks may stand between `model` and the equals sign, so a key such as `model_provider`
  // doesn't match.
  const configured = /^[ \t]*model[ \t]*=[ \t]*"([^"\n]*)"/m.exec(codexFile(computer, 'config.toml'))?.[1]
  // Undefined leaves the choice to Codex, as its configured model is still listed. If "a" is
  // configured and only "b" and "c" are listed, in this order, "b" is used. With no readable cache
  // the list is empty, so nothing is overridden either.
  return configured !== undefined && listed.includes(configured) ? undefined : listed[0]
}

/** From files alone; no program is run. */
export function engineStatus(computer: ImageComputer) {
  const installed = resolveCodex(computer) !== null
  const { tokens, OPENAI_API_KEY: key } = codexRecord(computer, 'auth.json')
  // Either tokens or a key that isn't empty will do. Only their presence is checked, so a login
  // that the service no longer accepts still counts as signed in.
  const signedIn = installed && (Boolean(tokens) || (typeof key === 'string' && key !== ''))
  return { codex: { installed, signedIn }, grok: grokStatus(computer) }
}

/** Empty when it can't be read. */
function codexFile({ home, env }: ImageComputer, name: string): string {
  try {
    // With `||`, an empty CODEX_HOME counts as unset too.
    return readFileSync(join(env.CODEX_HOME || join(home, '.codex'), name), 'utf8')
  } catch {
    // In the configuration nothing matches an empty text, and as JSON it fails to parse, which
    // `codexRecord` turns into an empty record. A missing file therefore reads as no model and no
    // login, not as an error.
    return ''
  }
}

function codexRecord(computer: ImageComputer, name: string): Record<string, unknown> {
  try {
    const value = JSON.parse(codexFile(computer, name))
    return fieldsOf(value)
  } catch {
    return {}
  }
}
