/*
 * Shows the saved versions of one file as a list, with the text of the chosen one beside it. A
 * click hands the sha to onPick; the choice, and later its text, come back through the mode. Null
 * means that something is still to come, while an empty list or an empty text is a real answer and
 * is shown as such.
 */
import { Button } from '../../ui/button.tsx'
import { arrowList } from '../../ui/keyboard/arrow-list.ts'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { relativeTime } from '../../ui/relative-time.ts'
import { EmptyPane } from '../../ui/states/empty-state.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { WrittenText } from '../../ui/written-text.tsx'
import type { HistoryMode } from './file-mode.ts'
import { isText } from './memory-paths.ts'

interface HistoryProps {
  mode: HistoryMode
  onPick(sha: string): void
  onRestore(): void
  /** Nothing can be written just now. */
  busy: boolean
}

export function History({ mode, onPick, onRestore, busy }: HistoryProps) {
  if (!mode.commits) return <Loading fills />
  if (mode.commits.length === 0) return <EmptyPane>This file has no saved history yet.</EmptyPane>
  return (
    <div className="flex min-h-0 flex-1 narrow:flex-col">
      <ul
        ref={arrowList}
        aria-label="Versions"
        className="w-64 max-w-[40%] shrink-0 overflow-y-auto border-line border-r p-2 narrow:max-h-[35%] narrow:w-auto narrow:max-w-none narrow:border-r-0 narrow:border-b"
      >
        {mode.commits.map(({ sha, message, timestamp, author }) => (
          <li key={sha}>
            <button
              type="button"
              aria-current={sha === mode.sha || undefined}
              className="w-full rounded-control px-2.5 py-2 text-left -outline-offset-2 not-aria-[current]:hover:bg-hover aria-[current]:bg-chosen"
              onClick={() => onPick(sha)}
            >
              <span className="wrap-anywhere line-clamp-3 text-sm">{message}</span>{' '}
              <span className="mt-0.5 block text-hint text-xs">
                {relativeTime(timestamp)}
                {author && ` by ${author}`}
              </span>
            </button>
          </li>
        ))}
      </ul>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        <Version {...{ mode, onRestore, busy }} />
      </div>
    </div>
  )
}

/**
 * The sha has to be checked before the content, which is null in both cases: with nothing chosen
 * and with a choice still being read. The other way round, a history just opened would show a
 * spinner without end.
 */
function Version({ mode: { sha, content, current, target }, onRestore, busy }: Omit<HistoryProps, 'onPick'>) {
  if (sha === null) return <EmptyPane>Choose a version to see the file at that point.</EmptyPane>
  if (content === null) return <Loading fills />
  if (target.file.kind === 'image') return <ImageNote />
  // Compared by text and not by place in the list, so an older version that equals the file of
  // today counts as current too: restoring it would change nothing.
  const isCurrent = content === current
  // '(empty)' is for the eye alone; the comparison above uses the real text. Files that aren't
  // text get no button for restoring.
  return (
    <>
      <pre
        ref={scrollsByKeys}
        className="wrap-anywhere min-h-0 flex-1 overflow-y-auto whitespace-pre-wrap p-5 font-mono text-sm leading-relaxed"
      >
        <WrittenText>{content || '(empty)'}</WrittenText>
      </pre>
      {isText(target.file) && (
        <div className="flex shrink-0 justify-end border-line border-t px-5 py-3">
          <Button look={isCurrent ? 'normal' : 'first'} disabled={busy || isCurrent} onClick={onRestore}>
            {isCurrent ? 'This is the current version' : 'Restore this version'}
          </Button>
        </div>
      )}
    </>
  )
}

/**
 * Used by the plain view of a file as well, so both say the same.
 */
export const ImageNote = () => <EmptyPane>This is an image file. It cannot be shown here.</EmptyPane>
