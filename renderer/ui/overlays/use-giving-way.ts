import { type RefObject, useEffect, useRef } from 'react'
import { useAppStore } from '../../store/use-app-store.tsx'

/** Closes what lies over the page when the person calls for a chat from outside, as by a notification. */
export function useGivingWay(open: boolean, close: () => void) {
  const calls = useAppStore(state => state.chatCalls)
  const heard = useRef(calls)
  useEffect(() => {
    if (heard.current === calls) return
    heard.current = calls
    if (open) close()
  })
}

/** The same for a popup that opens and closes by itself. It stands inside, where it is only while that is open. */
export function GivesWay({ popup }: { popup: RefObject<{ close(): void } | null> }) {
  useGivingWay(true, () => popup.current?.close())
  return null
}
