import { useEffect, useRef, useState } from 'react'
import type { ExecutionPlace } from '../../bridge/requests/execution.ts'
import { requestFailure } from '../store/request-failure.ts'
import { type AppState, type ChatState, EMPTY_CHAT } from '../store/state.ts'
import { useAppStore, useBridge, useStoreApi } from '../store/use-app-store.tsx'

export const openChatOf = ({ chats, activeId }: AppState): ChatState => (activeId && chats[activeId]) || EMPTY_CHAT

/** What a list of places rests on; when any of it changes, the list is read again. */
function groundsOf(state: AppState): string {
  const { move, execution } = openChatOf(state)
  const { selected, moveFrom, provenance, status, pendingDelivery, observed } = execution ?? {}
  const place = [selected, moveFrom, provenance, status, pendingDelivery, observed?.connectionId, observed?.deviceId]
  return JSON.stringify([move?.phase, move?.revision, place, state.channelService?.revision])
}

interface Reading {
  /** The chat and the connection that it is of. */
  subject: string
  readingKey: string
  places?: ExecutionPlace[]
  error?: string
}

const LOOK_MS = 5000

/** Nobody tells when another computer takes an idle chat or lets go of it, and the next message goes where it is then. */
function useFreshExecution(chatId: string | null, ready: boolean) {
  const store = useStoreApi()
  useEffect(() => {
    if (!chatId || !ready) return
    const look = () => {
      const { chats, refreshExecution } = store.getState()
      const isSeen = document.visibilityState === 'visible'
      if (isSeen && !chats[chatId]?.running) void refreshExecution(chatId, { background: true })
    }
    const timer = setInterval(look, LOOK_MS)
    window.addEventListener('focus', look)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', look)
    }
  }, [store, chatId, ready])
}

/** The places of the open chat, read whenever something about them has changed. */
export function usePlaces() {
  const store = useStoreApi()
  const bridge = useBridge()
  const chatId = useAppStore(state => state.activeId)
  const ready = useAppStore(state => state.connection?.status === 'ready')
  useFreshExecution(chatId, ready)
  const epoch = useAppStore(state => state.backendEpoch)
  const grounds = useAppStore(groundsOf)
  const [asked, setAsked] = useState(0)
  const [reading, setReading] = useState<Reading | null>(null)
  /** Asked for before the menu is drawn, so that neither waits for the other. */
  const earlyRead = useRef<Promise<ExecutionPlace[]> | null>(null)
  const subject = `${chatId} ${epoch}`
  const readingKey = `${subject} ${asked} ${grounds}`

  useEffect(() => {
    const early = earlyRead.current
    earlyRead.current = null
    if (!ready || !chatId) return setReading(null)
    const read = early ?? store.getState().refreshExecutionPlaces(chatId)
    let isCurrent = true
    const take = (outcome: Pick<Reading, 'places' | 'error'>) =>
      isCurrent && setReading({ subject, readingKey, ...outcome })
    read.then(
      places => take({ places }),
      failure => take({ error: requestFailure(failure) }),
    )
    return () => {
      isCurrent = false
    }
  }, [store, ready, chatId, subject, readingKey])

  // A computer that was renamed here, or elsewhere while nobody looked.
  useEffect(() => {
    const again = () => setAsked(count => count + 1)
    window.addEventListener('focus', again)
    const stopListening = bridge.onEvent(event => event.type === 'computer.status' && again())
    return () => {
      window.removeEventListener('focus', again)
      stopListening()
    }
  }, [bridge])

  const last = ready && reading?.subject === subject ? reading : null
  const current = last?.readingKey === readingKey ? last : null
  return {
    ready,
    loading: ready && chatId !== null && !current,
    /** Only a fresh list is offered to choose from. */
    places: current?.places,
    error: current?.error,
    /** Stays while the next list is read, so that the chip doesn't blink. */
    lastPlaces: last?.places,
    reload() {
      if (ready && chatId) earlyRead.current = store.getState().refreshExecutionPlaces(chatId)
      setAsked(count => count + 1)
    },
  }
}
