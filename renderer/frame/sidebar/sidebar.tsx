/*
 * Lays out the left column of the window: a strip to drag it by, the companion switcher, the ways
 * to the screens, the chats, notices and a footer. What it shows comes from the app store, and
 * clicks go back through store actions such as openChat and openSettings. Without a chosen
 * companion the new chat entry is disabled and no chat list is drawn. The list is keyed by the
 * companion's id, so choosing another one mounts a fresh list instead of carrying over the state
 * of the last.
 */
import { newChatKey } from '../../store/composer/composer.ts'
import { waitsForPerson } from '../../store/sending/queue-holds.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { PlusIcon, SettingsIcon } from '../../ui/icons.tsx'
import { Dot } from '../../ui/states/dot.tsx'
import { AgentSwitcher } from './agent-switcher.tsx'
import { ChannelServiceNotice } from './channel-service-notice.tsx'
import { ChatList } from './chat-list.tsx'
import { ConnectionBadge } from './connection-badge.tsx'
import { MoreEntries } from './more-entries.tsx'
import { ScreenEntry } from './screen-entry.tsx'
import { SidebarEntry } from './sidebar-entry.tsx'
import { UpdateBanner } from './update-banner.tsx'

export function Sidebar() {
  const { platform } = useBridge()
  const agentId = useAppStore(state => state.agentId)
  const openChat = useAppStore(state => state.openChat)
  const openSettings = useAppStore(state => state.openSettings)
  // The selector reads the companion and its new chat from the same state and returns the finished
  // answer, so the sidebar needn't subscribe to the whole of chats. While something in the unsent
  // chat waits for the person, a warning dot takes the place of the shortcut hint.
  const waits = useAppStore(state => waitsForPerson(state.chats[newChatKey(state.agentId)]))
  // Decides the height of the drag strip (h-12 against h-3) and whether the shortcut is shown and
  // announced with Command or with Control.
  const isMac = platform === 'darwin'

  return (
    <aside className="flex min-h-0 flex-col overflow-y-auto border-line border-r bg-sidebar">
      <div className={`drags-window shrink-0 ${isMac ? 'h-12' : 'h-3'}`} />
      <div data-tour="agents" className="flex shrink-0 items-center gap-1 px-2.5 pb-2">
        <AgentSwitcher />
        <NewAgentButton />
      </div>
      {/* Where it gets tight, the ways to the screens make room first, then the chats. In a short window they scroll as one. */}
      <div className="contents short:block short:min-h-16 short:flex-1 short:overflow-y-auto short:[scrollbar-gutter:stable]">
        <nav
          aria-label="Companion"
          className="flex min-h-9 shrink-[999] flex-col overflow-y-auto pl-2.5 [scrollbar-gutter:stable] short:overflow-y-visible"
        >
          <ScreenEntry view="presence" />
          <SidebarEntry
            icon={<PlusIcon />}
            end={waits ? <Dot tone="warn" /> : isMac ? '⌘N' : 'Ctrl+N'}
            title={waits ? 'Waiting for you' : undefined}
            aria-keyshortcuts={isMac ? 'Meta+N' : 'Control+N'}
            data-tour="new-chat"
            disabled={!agentId}
            onClick={() => openChat(null)}
          >
            New chat
          </SidebarEntry>
          <ScreenEntry view="memory" />
          <div data-tour="tools">
            <ScreenEntry view="skills" />
            <ScreenEntry view="schedules" />
            <ScreenEntry view="calendar" />
          </div>
          <MoreEntries />
        </nav>
        <div className="min-h-16 grow basis-44 overflow-y-auto [scrollbar-gutter:stable] short:overflow-y-visible">
          {agentId && <ChatList key={agentId} agentId={agentId} />}
        </div>
      </div>
      <ChannelServiceNotice />
      <UpdateBanner />
      <footer className="flex min-h-12 shrink-0 items-center gap-2 border-line border-t py-1.5 pr-2 pl-4">
        <ConnectionBadge />
        <IconButton label="Settings" data-tour="settings" onClick={() => openSettings('general')}>
          <SettingsIcon />
        </IconButton>
      </footer>
    </aside>
  )
}

function NewAgentButton() {
  // A missing connection compares as undefined and counts as not ready, so the button stays
  // disabled until the status is exactly 'ready'.
  const ready = useAppStore(({ connection }) => connection?.status === 'ready')
  const setNewAgentOpen = useAppStore(state => state.setNewAgentOpen)
  return (
    <IconButton label="New companion" disabled={!ready} onClick={() => setNewAgentOpen(true)}>
      <PlusIcon />
    </IconButton>
  )
}
