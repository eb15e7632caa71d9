/*
 * Draws the pane beside the file list from one session object: the error of the list on top, then
 * the content, then a footer with the save controls. The session's mode decides what the content
 * is: a rendered note, a text box, the form for a new file or the saved history. No draft or mode
 * is held here; typing and clicks go back through the session's functions. While a text box is
 * open, the checks on the list are passed over, so a failed or repeated read can't take the draft
 * off the screen.
 */
import { useMemo } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { MDContent } from '../../chat/markdown/md-content.tsx'
import { FollowRelativeLink } from '../../chat/markdown/relative-links.ts'
import { Button } from '../../ui/button.tsx'
import { HistoryIcon } from '../../ui/icons.tsx'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { EmptyPane, EmptyState } from '../../ui/states/empty-state.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { WholeText } from '../history-import/whole-text.tsx'
import { EditBox, NewFileForm } from './file-editors.tsx'
import { isUnsaved, isWriting, stillNeeded } from './file-mode.ts'
import { History, ImageNote } from './history.tsx'
import { useNoteLinks } from './note-links.ts'

import type { FileSession } from './use-file-session.ts'

/**
 * The footer falls back to this when the session has no error of its own to tell.
 */
const TARGET_MISSING = 'The original memory file is no longer available. Your edit has not been saved.'

interface PaneProps {
  session: FileSession
}

/**
 * The error of the list stands above the content rather than in its place, so a draft below it
 * stays in reach.
 */
export function FilePane({ session }: PaneProps) {
  const error = session.memory?.error
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      {error && (
        <InlineNotice kind="failure" className="m-5 shrink-0">
          {error}
        </InlineNotice>
      )}
      <div className="flex min-h-0 flex-1 flex-col">
        <Content session={session} />
      </div>
      <Footer session={session} />
    </div>
  )
}

function Content({ session }: PaneProps) {
  const { memory, mode, shown, paused, busy, setMode } = session
  // What the person has typed stays in sight, whatever becomes of the list.
  if (!isWriting(mode)) {
    // FilePane already tells this error above the content.
    if (memory?.error) return null
    // A reload keeps showing the files that are already there: with 5 files and loading true the
    // second half is false. The spinner is for a list that is missing, or empty and still being
    // read.
    if (!memory || (memory.loading && memory.files.length === 0)) return <Loading fills />
    if (!memory.enabled) {
      return (
        <EmptyState title="No memory files">
          This agent does not use file-based memory, so there is nothing to show here.
        </EmptyState>
      )
    }
  }
  // A key typed while the save is under way would not be in it.
  if (mode.name === 'new') return <NewFileForm mode={mode} readOnly={paused || busy} onChange={setMode} />
  // A new file has returned above, since it has no listed file to show. Everything below needs
  // one.
  if (!shown) {
    return (
      <EmptyState title="Nothing remembered yet">
        The agent writes memory files as it works. You can also add one yourself.
      </EmptyState>
    )
  }
  // The key ties the text to its path: another file starts afresh at the top, while a reload of
  // the same one keeps its element and scroll place. An edit whose original is null is still being
  // read, so it gets the spinner and not an empty box.
  return (
    <>
      <Toolbar session={session} file={shown} />
      {mode.name === 'view' && <FileText key={shown.path} file={shown} session={session} />}
      {mode.name === 'edit' &&
        (mode.original === null ? (
          <Loading fills />
        ) : (
          <EditBox mode={mode} readOnly={paused || busy} onChange={setMode} />
        ))}
      {mode.name === 'history' && (
        <History
          mode={mode}
          onPick={session.pickVersion}
          onRestore={session.restore}
          busy={busy || !session.canWrite || session.targetMissing}
        />
      )}
    </>
  )
}

function FileText({ file, session: { memory, choose } }: PaneProps & { file: MemoryFile }) {
  const { kind, content, size } = file
  // Built again when the list changes, not on each render, as links are looked up in it. Without
  // memory the set is simply empty.
  const paths = useMemo(() => new Set(memory?.files.map(({ path }) => path)), [memory?.files])
  // React needs the same hooks on each render, so this has to stand before the early returns.
  const { follow, withLinks } = useNoteLinks(path => paths.has(path), file.path, choose)
  // Comes before the checks for blank text, or an image without text would be called empty.
  if (kind === 'image') return <ImageNote />
  // The size tells two blank cases apart: a file of kind 'other' without text but with 300 bytes
  // can't be shown, while one of 0 bytes falls through to the next line and is called empty.
  if (!content.trim() && kind === 'other' && size > 0) return <EmptyPane>This file cannot be shown here.</EmptyPane>
  if (!content.trim()) return <EmptyPane>This file is empty.</EmptyPane>
  return (
    <div ref={scrollsByKeys} className="min-h-0 flex-1 overflow-y-auto px-6 py-5">
      <article className="max-w-column">
        <FollowRelativeLink value={follow}>
          <WholeText file={file}>{text => <MDContent inLines text={withLinks(text)} />}</WholeText>
        </FollowRelativeLink>
      </article>
    </div>
  )
}

function Toolbar({ session, file }: PaneProps & { file: MemoryFile }) {
  const { mode, canWrite, paused, busy, confirmsDelete } = session
  // Edit and Delete are offered in the plain view alone, so neither can begin on top of a draft or
  // an open history.
  const canChange = canWrite && mode.name === 'view'
  const inHistory = mode.name === 'history'
  return (
    <div className="flex min-h-14 shrink-0 flex-wrap items-center justify-end gap-1.5 border-line border-b px-5 py-2">
      <div className="min-w-48 flex-1">
        <h2 className="truncate font-medium font-mono text-sm" title={file.path}>
          {file.path}
        </h2>
        {file.description && <p className="wrap-anywhere line-clamp-2 text-quiet text-sm">{file.description}</p>}
      </div>
      {canChange && file.kind === 'markdown' && (
        <Button small onClick={session.startEdit}>
          Edit
        </Button>
      )}
      {!paused && mode.name !== 'edit' && (
        <Button
          small
          look="plain"
          aria-pressed={inHistory}
          className="aria-pressed:bg-chosen aria-pressed:text-ink"
          onClick={inHistory ? session.cancel : session.startHistory}
        >
          <HistoryIcon />
          {inHistory ? 'Close history' : 'History'}
        </Button>
      )}
      {canChange && confirmsDelete && (
        <Button small look="danger" busy={busy} onClick={session.confirmDelete}>
          Confirm delete
        </Button>
      )}
      {/* One button for both, so that a double click deletes nothing and the keyboard keeps its place. */}
      {canChange && (
        <Button small look="plain" onClick={() => session.askToDelete(!confirmsDelete)}>
          {confirmsDelete ? 'Cancel' : 'Delete'}
        </Button>
      )}
    </div>
  )
}

function Footer({ session }: PaneProps) {
  const { memory, mode, canWrite, busy, targetMissing } = session
  // True as well for an edit whose text is still being read, so it can be cancelled meanwhile.
  // Save stays disabled then, because isUnsaved is false while the original is null.
  const isEditing = mode.name === 'edit' || mode.name === 'new'
  // A list that couldn't be read says nothing about the file.
  const isGone = targetMissing && memory && !memory.error && !memory.loading
  const error = session.error ?? (isGone ? TARGET_MISSING : null)
  // In the view and in the history the footer appears for an error alone, such as a deletion that
  // failed.
  if (!isEditing && !error) return null
  // A hint both explains and blocks: with the path 'tea' and a blank description it is a text, so
  // Save is disabled. For an edit it is null, and Save waits until the draft differs from the
  // original.
  const hint = mode.name === 'new' ? stillNeeded(mode) : null
  return (
    <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-line border-t px-5 py-3">
      <div className="max-h-40 grow basis-48 overflow-y-auto text-sm leading-normal empty:hidden">
        <Failure className="whitespace-pre-line">{error}</Failure>
        {hint && <p className="text-quiet">{hint}</p>}
      </div>
      {isEditing && (
        <>
          <Button look="plain" disabled={busy} onClick={session.cancel}>
            Cancel
          </Button>
          <Button
            look="first"
            busy={busy}
            disabled={!canWrite || targetMissing || hint !== null || !isUnsaved(mode)}
            onClick={session.save}
          >
            Save
          </Button>
        </>
      )}
    </footer>
  )
}
