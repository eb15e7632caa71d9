// Other programs write into the same chats, and nobody tells the window: it looks by itself.
import { useEffect } from 'react'
import { useAppStore, useBridge, useStoreApi } from '../store/use-app-store.tsx'

const RELOAD_MS = 5000
/** So long after its last background tool ended, a chat may still get the outcome. */
const AFTERMATH_MS = 120_000
const MARK_MS = 4000

export function useFreshChat(): void {
  useReloads()
  useNewestMark()
}

/** While something may write at any time, the chat is read again and again. */
function useReloads() {
  const store = useStoreApi()
  const activeId = useAppStore(state => state.activeId)
  const channelsUsed = useAppStore(({ settings }) => settings?.channelsUsed ?? false)
  const tools = useAppStore(({ chats, activeId }) => (activeId && chats[activeId]?.backgroundTools) || 0)
  const endedAt = useAppStore(({ chats, activeId }) => (activeId && chats[activeId]?.backgroundEndedAt) || 0)
  useEffect(() => {
    const watching = () => channelsUsed || tools > 0 || Date.now() - endedAt < AFTERMATH_MS
    if (!activeId || !watching()) return
    const timer = setInterval(() => {
      if (!watching()) return clearInterval(timer)
      const { chats, loadHistory } = store.getState()
      const chat = chats[activeId]
      if (chat?.loaded && !chat.running && !chat.loading) void loadHistory(activeId, { quiet: true })
    }, RELOAD_MS)
    return () => clearInterval(timer)
  }, [store, activeId, channelsUsed, tools, endedAt])
}

/** Otherwise only the newest message's mark is asked for, and the chat read when that changed. */
function useNewestMark() {
  const bridge = useBridge()
  const store = useStoreApi()
  const activeId = useAppStore(state => state.activeId)
  useEffect(() => {
    if (!activeId) return
    let known: string | null | undefined
    let checking = false
    async function check(id: string) {
      const { chats, loadHistory } = store.getState()
      if (checking || document.visibilityState !== 'visible' || !chats[id]?.loaded || chats[id].loading) return
      checking = true
      try {
        const mark = await bridge.latestMessageMark(id)
        if (mark !== known && (await loadHistory(id, { quiet: true }))) known = mark
      } catch {
        // The next check asks again.
      }
      checking = false
    }
    const look = () => void check(activeId)
    look()
    const timer = setInterval(look, MARK_MS)
    document.addEventListener('visibilitychange', look)
    window.addEventListener('focus', look)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', look)
      window.removeEventListener('focus', look)
    }
  }, [bridge, store, activeId])
}
