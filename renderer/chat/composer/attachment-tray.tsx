/*
 * Shows the attachments of the open composer as a row of tiles, with a preview for images and an
 * icon for other kinds, and draws nothing when there is nothing to show. The list comes from the
 * store under the key of the current composer, so switching chats switches the tray. Tiles are
 * known by their position alone: it is the React key and also what removal is given.
 */
import type { Attachment } from '../../../bridge/records/chat.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { CloseIcon, FileIcon } from '../../ui/icons.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { thenWrite } from './composer-focus.ts'

/**
 * One shared array, so that the selector below gives the same reference while a chat has no
 * attachments. A new one on each run would look like a change to anything that compares by
 * identity.
 */
const NONE: Attachment[] = []

/** The files that go with the next message. */
export function AttachmentTray() {
  // A chat that never had a file has no entry under its key, hence the fallback.
  const attachments = useAppStore(state => state.attachments[composerKey(state)] ?? NONE)
  // The count becomes a yes or no here: going from two reads to one changes nothing in the tray.
  const reading = useAppStore(state => state.attachmentReads > 0)
  const remove = useAppStore(state => state.removeAttachment)
  // Files still being read have no tile yet, so the reading row alone must be enough to keep the
  // tray open.
  if (attachments.length === 0 && !reading) return null
  return (
    <ul aria-label="Attachments" className="flex max-h-[25vh] flex-wrap gap-2 overflow-y-auto px-3 pt-3">
      {attachments.map((attachment, index) => (
        <li
          // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be there twice
          key={index}
          className="flex min-w-0 max-w-60 items-center gap-2 rounded-box border border-line bg-panel p-1 text-sm"
        >
          {attachment.kind === 'image' ? (
            <img
              src={`data:${attachment.mediaType};base64,${attachment.data}`}
              alt=""
              className="size-9 shrink-0 rounded-control object-cover"
            />
          ) : (
            <span className="grid size-9 shrink-0 place-items-center rounded-control bg-well text-quiet">
              <FileIcon />
            </span>
          )}
          <span title={attachment.name} className="min-w-0 truncate">
            {attachment.name}
          </span>
          <IconButton
            small
            label={`Remove ${attachment.name}`}
            tooltip="Remove"
            onClick={thenWrite(() => remove(index))}
          >
            <CloseIcon size={14} />
          </IconButton>
        </li>
      ))}
      {reading && (
        <li className="flex h-[46px] items-center gap-2 px-2 text-quiet text-sm">
          <Spinner /> Reading…
        </li>
      )}
    </ul>
  )
}
