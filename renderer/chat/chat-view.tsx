// The chat screen: what was said, and below it the dock with all that the person does about it.
import { useState } from 'react'
import { useAppStore } from '../store/use-app-store.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { HelpersIcon } from '../ui/icons.tsx'
import { ScreenHeader } from '../ui/layout/screen-header.tsx'
import { backgroundStyle } from '../ui/pictures/background.ts'
import { remember, remembered } from '../ui/remembered.ts'
import { ChatDock } from './chat-dock.tsx'
import { HelpersPanel } from './helpers/helpers-panel.tsx'
import { historyChatTitle } from './history/history-title.ts'
import { Transcript } from './transcript/transcript.tsx'
import { historySpan } from './transcript/transcript-dates.ts'
import { useFreshChat } from './use-fresh-chat.ts'

/**
 * Transcript and dock take no properties: both find the open chat in the store themselves. Only
 * the helpers' panel is handed its id, and it is mounted just while it is open, so closing it
 * drops whatever state it holds.
 */
export function ChatView() {
  const activeId = useAppStore(state => state.activeId)
  const [helpersOpen, setHelpersOpen] = useHelpersOpen()
  useFreshChat()
  return (
    <div className="flex h-full">
      {/* It scrolls only where the lowest dock is still too high for the window. */}
      <section className="relative isolate flex min-w-0 flex-1 flex-col overflow-y-auto overflow-x-hidden">
        <Background />
        <ScreenHeader title={<ChatTitle />}>
          <IconButton
            label="Helpers"
            data-opens-helpers
            tooltip="Helpers your agent sent off in this chat"
            on={helpersOpen}
            onClick={() => setHelpersOpen(!helpersOpen)}
          >
            <HelpersIcon />
          </IconButton>
        </ScreenHeader>
        <Transcript />
        <ChatDock />
      </section>
      {helpersOpen && <HelpersPanel conversationId={activeId} onClose={() => setHelpersOpen(false)} />}
    </div>
  )
}

function ChatTitle() {
  const volume = useAppStore(({ historyVolumes, activeId }) => historyVolumes.find(({ id }) => id === activeId))
  const title = useAppStore(
    ({ conversations, archivedChat, activeId }) =>
      (conversations.find(({ id }) => id === activeId) ?? archivedChat)?.title,
  )
  // A history volume goes before everything else and gets its span of dates as well. Otherwise the
  // title comes from the list of chats, then from the archived chat, and a missing or empty one
  // reads New chat.
  return volume ? `${historyChatTitle(volume)} · history · ${historySpan(volume)}` : title || 'New chat'
}

/**
 * Fills the section behind its content. The section's isolate gives it a stacking context of its
 * own, without which -z-10 could slip behind the backgrounds of the page around it. Nothing is
 * drawn when the look gives no style.
 */
function Background() {
  const look = useAppStore(({ looks, agentId }) => (agentId ? looks?.agents[agentId] : undefined))
  const style = backgroundStyle(look)
  if (!style) return null
  return (
    <div aria-hidden className="pointer-events-none absolute inset-0 -z-10 overflow-hidden">
      <div className="h-full" style={style} />
    </div>
  )
}

const HELPERS_OPEN = 'tallowmere.helpersOpen'

/** Whether the helpers' panel is open, in every chat and after a restart. */
function useHelpersOpen() {
  // Read once, when the screen mounts. Anything but 1, such as nothing remembered yet, means
  // closed.
  const [open, setOpen] = useState(() => remembered(HELPERS_OPEN) === '1')
  const change = (next: boolean) => {
    setOpen(next)
    remember(HELPERS_OPEN, next ? '1' : '0')
  }
  return [open, change] as const
}
