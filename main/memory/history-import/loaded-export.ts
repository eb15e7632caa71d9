// An export inside its thread, and all that is done with the whole of it. Only small answers leave.
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { sha256 } from '../../system/sha256.ts'
import { parseExport } from './export/parse-export.ts'
import { countMessages, type ImportedConversation, SOURCE_LABEL } from './export/parsed-export.ts'
import { readExport } from './export/read-export.ts'
import { LATER_PART, type RenderedHistoryFile, renderAll } from './files/conversation-files.ts'
import { belowHistory, day } from './files/history-text.ts'
import { ATTRIBUTION_NOTE, BRANCH_NOTE, type ChosenExport, importRecord } from './files/import-record.ts'
import { limitsOf, partBudget } from './files/memory-limits.ts'
import { type LocalPlan, type LocalTarget, planLocalImport, runLocalImport } from './local/local-import.ts'

const SAMPLED = 5

/** What the person chose in the dialog. */
export interface ImportChoices {
  personName: string
  /**
   * When false, archived conversations drop out before anything is rendered, so the counts and the
   * import record speak of the rest.
   */
  includeArchived: boolean
}

/** `read` comes first; `planLocal` before `runLocal`; `planUpload` before the texts of an upload. */
export class LoadedExport {
  /**
   * These are unset until `read`, `planLocal` and `planUpload` fill them, whatever the `!` tells
   * the compiler: a method called too early fails with a TypeError.
   */
  #whole!: ChosenExport
  #local!: LocalPlan
  #upload!: { chosen: ChosenExport; files: RenderedHistoryFile[] }

  /** Gives the export's digest. */
  async read(file: string): Promise<string> {
    const { data, sha256 } = await readExport(file)
    // Assigned after parsing, so an export that can't be parsed leaves this field as it was.
    this.#whole = { file, sha256, parsed: parseExport(data) }
    return sha256
  }

  summary() {
    const { source, conversations, omitted } = this.#whole.parsed
    const archived = conversations.filter(one => one.archived)
    // Undated conversations count as the oldest. Two of them give 0 when subtracted and keep their
    // order, where -Infinity would give NaN.
    const start = ({ createdAt }: ImportedConversation) => createdAt ?? -Number.MAX_VALUE
    const date = (one?: ImportedConversation) => (typeof one?.createdAt === 'number' ? day(one.createdAt) : null)
    // The undated stand last, so `firstDate` is sought from the back past them. `lastDate` is null
    // only when no conversation has a date.
    const newestFirst = conversations.toSorted((a, b) => start(b) - start(a))
    return {
      source,
      sourceLabel: SOURCE_LABEL[source],
      fileName: basename(this.#whole.file),
      conversations: conversations.length,
      messages: countMessages(conversations),
      firstDate: date(newestFirst.findLast(one => one.createdAt !== null)),
      lastDate: date(newestFirst[0]),
      archived: archived.length,
      archivedMessages: countMessages(archived),
      omitted,
      attributionNote: ATTRIBUTION_NOTE,
      branchNote: BRANCH_NOTE,
      sample: newestFirst
        .slice(0, SAMPLED)
        .map(one => ({ title: one.title, date: date(one), messages: one.messages.length })),
    }
  }

  /** Compares with a memory on this computer, or without one with the paths that were `uploaded`. */
  countFiles(memoryDir: string | null, uploaded: Set<string>) {
    // The name may stay empty because only the paths are used. Archived conversations are counted
    // too, since the person has yet to choose.
    const files = renderAll(this.#whole.parsed, '', partBudget(limitsOf(memoryDir)))
    const isThere = (path: string) => (memoryDir ? existsSync(join(memoryDir, path)) : uploaded.has(belowHistory(path)))
    // A long conversation is looked up by its first part alone: in two parts it adds 2 to `files`
    // but at most 1 here.
    const alreadyImported = files.filter(({ path }) => !LATER_PART.test(path) && isThere(path)).length
    return { files: files.length, alreadyImported }
  }

  async planLocal(choices: ImportChoices, target: LocalTarget): Promise<void> {
    this.#local = await planLocalImport(this.#chosen(choices), choices.personName, target)
  }

  runLocal(now: number) {
    return runLocalImport(this.#local, now)
  }

  /** The files go by their digests; a text is handed out when it has to be sent. */
  planUpload(choices: ImportChoices) {
    const chosen = this.#chosen(choices)
    // No part budget is given, so `renderAll` applies its own default, unlike an import on this
    // computer.
    this.#upload = { chosen, files: renderAll(chosen.parsed, choices.personName) }
    // The text made for the digest is dropped again. The order matters: a position in this list is
    // the `index` for `uploadedFile`.
    const files = this.#upload.files.map(({ path, content, title, messages, idPart }) => {
      return { path: belowHistory(path), sha: sha256(content()), title, messages, idPart }
    })
    return { source: chosen.parsed.source, conversations: chosen.parsed.conversations.length, files }
  }

  uploadedFile(index: number): string {
    // Counts within the latest `planUpload`; an index beyond its list throws.
    return this.#upload.files[index]!.content()
  }

  uploadedRecord(previous: string | null, now: number): string {
    return importRecord(previous, this.#upload.chosen, this.#upload.files.length, now)
  }

  #chosen({ includeArchived }: ImportChoices): ChosenExport {
    const { parsed } = this.#whole
    const conversations = parsed.conversations.filter(({ archived }) => includeArchived || !archived)
    // A copy, so `#whole` keeps the archived conversations for a later choice that includes them.
    return { ...this.#whole, parsed: { ...parsed, conversations } }
  }
}
