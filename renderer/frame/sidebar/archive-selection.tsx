/*
 * Shows the bar over the chat list while several chats are being chosen for the archive. The
 * selection itself belongs to the caller: the bar reads it, replaces it whole through `onSelect`,
 * and ends it through `onDone`. Archiving goes to the store, and while it runs the bar's controls
 * are locked.
 */
import { useState } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { useInnerPart } from '../../ui/keyboard/use-inner-part.ts'
import { takeFocus } from '../../ui/take-focus.ts'

interface ArchiveSelectionProps {
  /** The chats that the list shows now. */
  chats: ConversationSummary[]
  selected: ReadonlySet<string>
  onSelect: (ids: Set<string>) => void
  /** Leaves the selection. */
  onDone: () => void
}

export function ArchiveSelection({ chats, selected, onSelect, onDone }: ArchiveSelectionProps) {
  const archiveConversations = useAppStore(state => state.archiveConversations)
  const [busy, setBusy] = useState(false)
  // Escape does nothing while the archiving runs, just as the Cancel button is disabled then.
  const onKeyDown = useInnerPart(() => !busy && onDone())
  // The main chat isn't offered for archiving, so "Select all" leaves it out.
  const archivable = chats.filter(({ main }) => !main).map(({ id }) => id)
  // `every` is true for an empty list, so without the length check the box would be ticked with
  // nothing to choose.
  const all = archivable.length > 0 && archivable.every(id => selected.has(id))

  async function archive() {
    setBusy(true)
    // Takes the whole selection, also chats that a search or filter has hidden since they were
    // chosen.
    await archiveConversations([...selected])
    onDone()
    setBusy(false)
  }

  return (
    <>
      {/* In reach wherever the list is scrolled to. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape stands for the Cancel button */}
      <div
        onKeyDown={onKeyDown}
        className="sticky top-0 z-10 flex flex-col gap-2.5 border-line border-y bg-sidebar px-2 py-3"
      >
        <div className="flex items-center gap-2">
          <Checkbox
            ref={takeFocus}
            label="Select all"
            checked={all}
            disabled={busy || archivable.length === 0}
            onChange={checked => onSelect(new Set(checked ? archivable : []))}
          />
          <span role="status" className="ml-auto text-quiet text-sm">
            {selected.size === 0 ? 'none chosen' : `${selected.size} chosen`}
          </span>
        </div>
        <div className="flex gap-2">
          <Button small look="plain" disabled={busy} onClick={onDone}>
            Cancel
          </Button>
          <Button small look="first" busy={busy} disabled={selected.size === 0} onClick={() => void archive()}>
            {selected.size === 0 ? 'Archive' : `Archive ${selected.size}`}
          </Button>
        </div>
      </div>
      <p className="px-2 text-quiet text-sm">
        Archived chats keep their messages; bring them back from Archived chats. The original conversation is always
        kept.
      </p>
    </>
  )
}
