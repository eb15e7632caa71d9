import { useEffect, useSyncExternalStore } from 'react'
import { localZone } from '../../bridge/calendar-time.ts'
import { messageOf } from '../../ground/message-of.ts'
import { ownerOf } from '../store/connection/backend-identity.ts'
import { watchingChat } from '../store/unread.ts'
import { useAppStore, useBridge, useStoreApi } from '../store/use-app-store.tsx'
import { FaultGuard } from './fault-guard.tsx'
import { FinishedNotice, Notice, WorkNotice } from './notices.tsx'
import { usePageLook } from './page-look.ts'
import { useScreenFocus } from './screen-focus.ts'
import { ChatView, dialogs, screens } from './screens.ts'
import { SidebarPlace } from './sidebar/sidebar-place.tsx'

/** The whole window: the sidebar, one main screen, and what may lie over both. */
export function App() {
  usePageLook()
  useReadMark()
  useMainProcess()
  const main = useScreenFocus()
  return (
    <>
      <div className="relative grid h-full grid-cols-[var(--container-sidebar)_minmax(0,1fr)] tiny:grid-cols-[40px_minmax(0,1fr)]">
        <SidebarPlace />
        <main ref={main} className="min-h-0 min-w-0">
          <MainScreen />
        </main>
      </div>
      {Object.entries(dialogs).map(([name, Dialog]) => (
        <Dialog key={name} />
      ))}
      {/* An open dialog silences all but what was a live region before it. */}
      <div aria-live="polite">
        <FinishedNotice />
        <Notice />
        <WorkNotice />
      </div>
    </>
  )
}

function MainScreen() {
  const view = useAppStore(state => state.view)
  const activeId = useAppStore(state => state.activeId)
  const owner = useAppStore(ownerOf)
  const companion = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.id)
  const zone = useSyncExternalStore(everyMinute, localZone)
  const Screen = view === 'chat' || (view === 'presence' && !companion) ? ChatView : screens[view]
  // A screen that holds one companion's data is built afresh for another, and stays while the connection is away. On a
  // computer that has travelled, plans are too: what comes at another time by its clock wouldn't be drawn again.
  const plans = view === 'presence' || view === 'calendar' || view === 'schedules'
  const key = Screen === ChatView || view === 'files' ? undefined : `${owner} ${plans && zone}`
  return (
    <FaultGuard place={`${view} ${companion} ${activeId}`}>
      <Screen key={key} />
    </FaultGuard>
  )
}

/** And when the person comes back to the window. */
function everyMinute(look: () => void) {
  const timer = setInterval(look, 60_000)
  window.addEventListener('focus', look)
  return () => {
    clearInterval(timer)
    window.removeEventListener('focus', look)
  }
}

/** Who comes back to the window, or from a dialog, has seen the chat that is open in it. */
function useReadMark() {
  const store = useStoreApi()
  const covered = useAppStore(state => state.settingsOpen || state.agentSettingsOpen || state.newAgentOpen)
  useEffect(() => {
    if (covered) return
    const look = () => {
      const state = store.getState()
      if (state.activeId && watchingChat(state, state.activeId)) state.markChatRead(state.activeId)
    }
    look()
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [store, covered])
}

/** Events are heard before the first reads begin, so that none is lost between them. */
function useMainProcess() {
  const bridge = useBridge()
  const store = useStoreApi()
  useEffect(() => {
    const { handleEvent, bootstrap, setNotice } = store.getState()
    const unsubscribe = bridge.onEvent(handleEvent)
    bootstrap().catch(error => setNotice(messageOf(error)))
    return unsubscribe
  }, [bridge, store])
}
