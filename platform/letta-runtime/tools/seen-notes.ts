// What a companion has before it of its own notes. Another chat may have added to one since, and whoever writes it anew from
// what it was would lose that.
import { join } from 'node:path'
import { realPath } from './places.ts'
import { markOfFile } from './plain-file.ts'
import type { ToolContext } from './tool.ts'

const placeOf = (file: string, { memory }: ToolContext) => realPath(join(memory.folder, file))

/** From one character of the text to another; endless when it goes to its end. */
export async function sawNote(
  file: string,
  text: string,
  part: { start: number; end: number },
  context: ToolContext,
): Promise<void> {
  const path = placeOf(file, context)
  const mark = await markOfFile(path)
  if (mark) context.seen.read(path, mark, Buffer.from(text), part, context.callId)
}

/** How the model knows the whole note as it is now; "soon" when only its next answer will. */
export async function knowsNote(
  file: string,
  text: string,
  context: ToolContext,
): Promise<'prompt' | 'known' | 'soon' | null> {
  if (await context.isOnlyInPrompt(file, text)) return 'prompt'
  const path = placeOf(file, context)
  const mark = await markOfFile(path)
  const state = mark && context.seen.state(path, mark, Buffer.from(text))
  return state === 'known' || state === 'soon' ? state : null
}

/** Whether the note has changed since the model last had anything of it before it. */
export async function hasNews(file: string, text: string, context: ToolContext): Promise<boolean> {
  if (await context.isOnlyInPrompt(file, text)) return false
  const path = placeOf(file, context)
  const mark = await markOfFile(path)
  const state = mark ? context.seen.state(path, mark, Buffer.from(text)) : 'unknown'
  return state === 'changed' || (state === 'unknown' && (await context.changedNotes()).includes(file))
}

/**
 * Of a note that isn't there: whether somebody else has deleted or renamed it since the model had it before it. What it has
 * deleted itself it may write again.
 */
export async function isGone(file: string, context: ToolContext): Promise<boolean> {
  const path = placeOf(file, context)
  return context.seen.has(path) || (!context.seen.hasDeleted(path) && (await context.changedNotes()).includes(file))
}

export const deletedNote = (file: string, context: ToolContext) => context.seen.wasDeleted(placeOf(file, context))

/** `known`: how it was before; "whole" when the model has written all of it. */
export async function changedNote(
  file: string,
  text: string,
  known: Awaited<ReturnType<typeof knowsNote>> | 'whole',
  context: ToolContext,
): Promise<void> {
  const path = placeOf(file, context)
  const mark = await markOfFile(path)
  // What another computer has added meanwhile, nobody has seen here.
  if (!mark || !known || Number(mark.size) !== Buffer.byteLength(text)) return
  const change = known === 'known' || known === 'soon' ? 'edited' : 'wrote'
  context.seen[change](path, mark, [Buffer.from(text)], context.callId)
}
