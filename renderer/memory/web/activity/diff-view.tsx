/*
 * Draws what one commit changed as a card for each file, with its path and counts above a
 * scrolling body of colored lines. CommitChanges chooses between a failure, a loading sign, an
 * empty note and the diff itself, and DiffView turns each file's lines into runs and draws them.
 * DreamChanges puts the same view into a labelled section that exists only while expanded. Nothing
 * is fetched or kept here: the caller owns the diff and the error.
 */
import { memo } from 'react'
import { scrollsByKeys } from '../../../ui/keyboard/scrolls-by-keys.ts'
import { Failure } from '../../../ui/states/failure.tsx'
import { Loading } from '../../../ui/states/loading.tsx'
import type { DiffFile, DiffLine } from './unified-diff.ts'

const LINES: Record<DiffLine['kind'], { mark: string; look: string }> = {
  add: { mark: '+', look: 'bg-good/12' },
  del: { mark: '−', look: 'bg-bad/12' },
  hunk: { mark: ' ', look: 'text-hint' },
  ctx: { mark: ' ', look: 'text-quiet' },
}

/** Lines of one kind that follow each other make one element: an import's commit has a hundred thousand. */
function runsOf(lines: DiffLine[]) {
  const runs: { kind: DiffLine['kind']; start: number; texts: string[] }[] = []
  for (const [start, { kind, text }] of lines.entries()) {
    // Lines of kinds hunk, del, add, add give three runs that start at 0, 1 and 2, the last with
    // two texts. The start is unique within a file, so it serves as the key of the run's element.
    if (runs.at(-1)?.kind !== kind) runs.push({ kind, start, texts: [] })
    runs.at(-1)!.texts.push(`${LINES[kind].mark} ${text || ' '}`)
  }
  return runs
}

const DiffView = memo(function DiffView({ files }: { files: DiffFile[] }) {
  // Besides giving the empty note, this return guarantees a last file for the isCut check below.
  if (files.length === 0) return <p className="text-quiet text-sm">No file changes in this commit.</p>
  const articles = files.map(({ path, added, removed, lines }, index) => (
    <article
      // biome-ignore lint/suspicious/noArrayIndexKey: a file that became a link is listed twice
      key={index}
      className="overflow-hidden rounded-control border border-line bg-card font-mono text-xs not-first:mt-2 [contain-intrinsic-size:auto_200px] [content-visibility:auto]"
    >
      <header className="flex gap-2 px-2.5 py-1.5">
        <span className="wrap-anywhere min-w-0 flex-1 font-medium">{path}</span>{' '}
        <span className="text-good">+{added}</span> <span className="text-bad">−{removed}</span>
      </header>
      <div ref={scrollsByKeys} className="max-h-72 overflow-y-auto border-line border-t leading-relaxed empty:hidden">
        {runsOf(lines).map(({ kind, start, texts }) => (
          <pre
            key={start}
            className={`wrap-anywhere whitespace-pre-wrap px-2.5 [text-indent:2ch_hanging_each-line] ${LINES[kind].look}`}
          >
            {texts.join('\n')}
          </pre>
        ))}
      </div>
    </article>
  ))
  return (
    <>
      {files.at(-1)!.isCut && (
        <p className="text-quiet text-sm">This commit is too large to show whole. Here is its beginning.</p>
      )}
      {articles}
    </>
  )
})

interface ChangesProps {
  /** Null while it's being read. */
  diff: DiffFile[] | null
  error: string | null
}

export function CommitChanges({ diff, error, dream }: ChangesProps & { dream: boolean }) {
  // The error is asked first, so a failure shows even if an earlier diff is still held.
  if (error) return <Failure>{error}</Failure>
  if (!diff) return <Loading />
  // An empty array means read but without changes, unlike null, which is still loading.
  if (dream && diff.length === 0) return <p className="text-quiet text-sm">No file changes in this dream commit.</p>
  return <DiffView files={diff} />
}

export const DreamChanges = ({ expanded, ...changes }: ChangesProps & { expanded: boolean }) =>
  expanded && (
    <section aria-label="Latest dream changes" className="text-sm">
      <CommitChanges dream {...changes} />
    </section>
  )
