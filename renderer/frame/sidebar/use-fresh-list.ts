import { useEffect } from 'react'
import { useAppStore } from '../../store/use-app-store.tsx'

const LOOK_MS = 10_000

/** Channels open chats of their own, and so do other computers of an account or server, whichever screen is shown. */
export function useFreshList() {
  const refresh = useAppStore(state => state.refreshConversations)
  const hasOthers = useAppStore(
    ({ settings }) => settings !== null && (settings.channelsUsed || settings.backend !== 'local'),
  )
  useEffect(() => {
    const look = () => void refresh()
    const timer = hasOthers ? setInterval(look, LOOK_MS) : undefined
    window.addEventListener('focus', look)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', look)
    }
  }, [refresh, hasOthers])
}
