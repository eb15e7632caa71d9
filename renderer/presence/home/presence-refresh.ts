// When the home reads again. A burst of reasons costs one reading.
import { useEffect, useMemo, useRef, useState } from 'react'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { AppEvent } from '../../../bridge/events.ts'
import { useBridge, useStoreApi } from '../../store/use-app-store.tsx'

const FOCUS_REFRESH_MS = 400
const EVENT_REFRESH_MS = 1500
/** A companion that takes notes writes several files. */
const FILES_REFRESH_MS = 600
const FULL_REFRESH_EVERY_MS = 5 * 60_000

/** Requests that come while one waits are absorbed, and don't put it off. */
function createRefreshScheduler(run: () => void, delayMs: number) {
  let pending: ReturnType<typeof setTimeout> | undefined
  function cancel() {
    clearTimeout(pending)
    pending = undefined
  }
  function request() {
    pending ??= setTimeout(() => {
      pending = undefined
      run()
    }, delayMs)
  }
  return { request, cancel }
}

function presenceEventRefreshes(event: AppEvent, agentId: string, chats: { id: string }[]): boolean {
  if (event.type === 'conversation.updated') return event.conversation.agentId === agentId
  if (event.type !== 'turn.finished') return false
  return event.conversationId === mainChatId(agentId) || chats.some(({ id }) => id === event.conversationId)
}

/** A counter's rise makes its readings run again. */
export interface Rounds {
  /** The time that ages are counted from. */
  now: number
  previews: number
  memory: number
  /** Of the memory's files, which take longer to read. */
  files: number
  /** Of what exists beyond chat and memory. */
  domain: number
}

/** `activity` changes whenever one of the recent chats has moved. */
export function usePresenceRounds(agentId: string, activity: string): Rounds {
  const bridge = useBridge()
  const store = useStoreApi()
  const [rounds, setRounds] = useState<Rounds>(() => ({ now: Date.now(), previews: 0, memory: 0, files: 0, domain: 0 }))
  const { raise, full, latest, files } = useMemo(() => {
    const raise = (...counters: Exclude<keyof Rounds, 'now'>[]) =>
      setRounds(before => {
        const next = { ...before, now: Date.now() }
        for (const counter of counters) next[counter]++
        return next
      })
    return {
      raise,
      full: createRefreshScheduler(() => raise('previews', 'domain'), FOCUS_REFRESH_MS),
      latest: createRefreshScheduler(() => raise('previews'), EVENT_REFRESH_MS),
      files: createRefreshScheduler(() => raise('files'), FILES_REFRESH_MS),
    }
  }, [])

  useEffect(() => {
    const refreshIfSeen = () => document.visibilityState === 'visible' && full.request()
    const timer = setInterval(refreshIfSeen, FULL_REFRESH_EVERY_MS)
    window.addEventListener('focus', refreshIfSeen)
    document.addEventListener('visibilitychange', refreshIfSeen)
    const unsubscribe = bridge.onEvent(event => {
      if (event.type === 'memory.updated') {
        raise('memory')
        files.request()
      } else if (presenceEventRefreshes(event, agentId, store.getState().conversations)) latest.request()
    })
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', refreshIfSeen)
      document.removeEventListener('visibilitychange', refreshIfSeen)
      unsubscribe()
      full.cancel()
      latest.cancel()
      files.cancel()
    }
  }, [bridge, store, agentId, raise, full, latest, files])

  const seen = useRef(activity)
  useEffect(() => {
    // Chats that appear for the first time are read at once anyway.
    if (seen.current !== activity && seen.current !== '') latest.request()
    seen.current = activity
  }, [activity, latest])

  return rounds
}
