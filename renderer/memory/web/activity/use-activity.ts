// A memory's commits, which of them are listed, and the one whose changes are open.
import { useEffect, useState } from 'react'
import type { Bridge } from '../../../../bridge/bridge.ts'
import type { MemoryCommit } from '../../../../bridge/requests/memory.ts'
import { requestFailure } from '../../../store/request-failure.ts'
import { useBridge } from '../../../store/use-app-store.tsx'
import { newestFirst } from './commits.ts'
import { type DiffFile, parseUnifiedDiff } from './unified-diff.ts'

export const ACTIVITY_LIMIT = 1000

/** A turn may have committed without the runtime telling of it. */
export const onMemoryChange = (bridge: Bridge, listener: () => void) =>
  bridge.onEvent(({ type }) => (type === 'memory.updated' || type === 'turn.finished') && listener())

interface ActivityState {
  /** Newest first; null until they have been read. */
  commits: MemoryCommit[] | null
  error: string | null
  day: string | null
  dreamsOnly: boolean
  sha: string | null
  /** The open changes stand in the last dream's block, and not in the list. */
  dreamPreview: boolean
}

const START = { commits: null, error: null, day: null, dreamsOnly: false, sha: null }

export type Activity = ReturnType<typeof useActivity>

export function useActivity(agentId: string, syncPaused: boolean) {
  const bridge = useBridge()
  const [state, setState] = useState<ActivityState>({ ...START, dreamPreview: false })
  const change = (fields: Partial<ActivityState>) => setState(now => ({ ...now, ...fields }))

  useEffect(() => {
    if (syncPaused) return
    let newest = 0
    async function load() {
      const own = ++newest
      const answer = await bridge.listMemoryActivity(agentId, ACTIVITY_LIMIT).then(
        commits => ({ commits: newestFirst(commits), error: null }),
        failure => ({ error: requestFailure(failure) }),
      )
      if (own === newest) setState(now => ({ ...now, ...answer }))
    }
    void load()
    const stop = onMemoryChange(bridge, load)
    return () => {
      stop()
      newest++
      setState(now => ({ ...now, ...START }))
    }
  }, [bridge, agentId, syncPaused])

  const isOpen = (sha: string, dreamPreview: boolean) => state.sha === sha && state.dreamPreview === dreamPreview
  return {
    ...state,
    ...useDiff(agentId, syncPaused ? null : state.sha),
    isOpen,
    toggleCommit: (sha: string, dreamPreview: boolean) =>
      change(isOpen(sha, dreamPreview) ? { sha: null } : { sha, dreamPreview }),
    chooseDay: (day: string | null) => change({ day, sha: null }),
    showAllDays: () => change({ day: null }),
    toggleDreams: () => change({ dreamsOnly: !state.dreamsOnly }),
  }
}

function useDiff(agentId: string, sha: string | null): { diff: DiffFile[] | null; diffError: string | null } {
  const bridge = useBridge()
  const [read, setRead] = useState<{ sha: string; diff?: DiffFile[]; error?: string } | null>(null)
  useEffect(() => {
    if (sha === null) return
    let wanted = true
    bridge.readMemoryCommitDiff(agentId, sha).then(
      text => wanted && setRead({ sha, diff: parseUnifiedDiff(text) }),
      failure => wanted && setRead({ sha, error: requestFailure(failure) }),
    )
    return () => {
      wanted = false
      setRead(null)
    }
  }, [bridge, agentId, sha])
  const own = read?.sha === sha ? read : null
  return { diff: own?.diff ?? null, diffError: own?.error ?? null }
}
