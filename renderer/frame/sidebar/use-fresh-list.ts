import { useEffect } from 'react'
import { useAppStore } from '../../store/use-app-store.tsx'

const LOOK_MS = 10_000

/** Channels open chats of their own, whichever screen is shown. */
export function useFreshList() {
  const refresh = useAppStore(state => state.refreshConversations)
  const channelsUsed = useAppStore(({ settings }) => settings?.channelsUsed ?? false)
  useEffect(() => {
    if (!channelsUsed) return
    const timer = setInterval(() => void refresh(), LOOK_MS)
    return () => clearInterval(timer)
  }, [refresh, channelsUsed])
}
