/*
 * Offers a menu beside the message field for adding files and, where the settings allow it, for
 * sending a GIF. Files go through a hidden input that the menu entry clicks, and from there into
 * the store as attachments of the composer. A GIF takes another path: the picker opens at the same
 * button, and a choice is sent at once as a message of its own together with the current draft,
 * without waiting in the tray.
 */
import { useRef, useState } from 'react'
import { gifTag } from '../../../bridge/chat/message-markup.ts'
import type { GifItem } from '../../../bridge/requests/media.ts'
import { useAppStore, useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { ImageIcon, PaperclipIcon, PlusIcon } from '../../ui/icons.tsx'
import { MenuItem } from '../../ui/overlays/menu.tsx'
import { gifFramesOf } from '../media/gif-frames.ts'
import { backToWriting } from './composer-focus.ts'
import { GifPicker } from './gif-picker.tsx'
import { ToolbarChip, ToolbarMenu } from './toolbar-chip.tsx'

/** Files and GIFs that go along. */
export function AddMenu({ disabled }: { disabled: boolean }) {
  const hasGifs = useAppStore(({ settings }) => settings?.gifsAvailable ?? false)
  const addAttachments = useAppStore(state => state.addAttachments)
  const [picksGif, setPicksGif] = useState(false)
  // The input stays outside the menu, so it is still there to report the chosen files after the
  // menu has closed.
  const files = useRef<HTMLInputElement>(null)
  const button = useRef<HTMLButtonElement>(null)
  const sendGif = useGifSending()

  return (
    <>
      <ToolbarMenu
        // The search for a GIF has the keyboard then.
        finalFocus={closedBy => !picksGif && backToWriting(closedBy)}
        button={
          <ToolbarChip ref={button} label="Add" tooltip="Add files or a GIF" disabled={disabled}>
            <PlusIcon size={18} />
          </ToolbarChip>
        }
      >
        <MenuItem icon={<PaperclipIcon />} end="or paste, or drop" onSelect={() => files.current?.click()}>
          Attach files
        </MenuItem>
        {hasGifs && (
          <MenuItem icon={<ImageIcon />} end="GIF" onSelect={() => setPicksGif(true)}>
            Choose a GIF
          </MenuItem>
        )}
      </ToolbarMenu>
      <input
        ref={files}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // The list belongs to the input, so it is copied into an array before the input is
          // emptied below.
          void addAttachments([...(currentTarget.files ?? [])])
          // So that the same file can be chosen again.
          currentTarget.value = ''
        }}
      />
      {picksGif && hasGifs && (
        <GifPicker
          anchor={button}
          onClose={() => setPicksGif(false)}
          onPick={gif => {
            setPicksGif(false)
            void sendGif(gif)
          }}
        />
      )}
    </>
  )
}

/** The person sees the GIF itself; the companion gets a picture of its frames as well, when there is one. */
function useGifSending() {
  const bridge = useBridge()
  const store = useStoreApi()
  // The composer is captured before the fetch, so what is typed while the GIF loads does not slip
  // into this message. The same capture is handed to send at the end.
  return async ({ title, url }: GifItem) => {
    const { captureComposer, send } = store.getState()
    const before = captureComposer()
    // A draft of " Hi " becomes "Hi", a line break and the tag. An empty or blank draft is
    // filtered out, which leaves the tag alone without a leading break.
    const text = [before.draft?.trim(), gifTag(title, url)].filter(Boolean).join('\n')
    const frames = await bridge
      .fetchGif(url)
      .then(gifFramesOf)
      .catch(() => undefined)
    // A failed download or a failed reading of the frames ends up as undefined, and the message
    // then leaves without a picture instead of not at all.
    await send(text, frames ? [frames] : [], before)
  }
}
