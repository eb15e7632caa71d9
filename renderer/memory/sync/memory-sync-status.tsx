/*
 * Explains a paused memory and has its local status checked again. The notice offers a button for
 * it, and the hook does the same when the person returns to the window. The two don't share a
 * timer: the pause between checks holds back returns to the window, not the button.
 */
import { useEffect } from 'react'
import { useStoreApi } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { WarningIcon } from '../../ui/icons.tsx'

const RECHECK_PAUSE_MS = 5000

interface MemorySyncStatusProps {
  checking: boolean
  /**
   * Turns the button off as checking does, but leaves its label as it is.
   */
  loading: boolean
  /** What the last check or save found. */
  detail: string | null | undefined
  check(): void
}

export const MemorySyncStatus = ({ checking, loading, detail, check }: MemorySyncStatusProps) => (
  <div className="flex gap-3 text-sm leading-normal">
    <WarningIcon className="mt-0.5 shrink-0 text-warn" />
    <div className="flex min-w-0 flex-1 flex-col gap-1.5">
      <p role="status" className="font-medium">
        Memory sync is paused. The local copy is read-only. Uncommitted changes may belong to ongoing or unrelated work.
      </p>
      <p className="text-quiet">
        You can explicitly review and save exact supported snapshots below. Automatic model cleanup is unavailable.
        Checking status uses no model credits.
      </p>
      {detail && <p role="status">{detail}</p>}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
        <Button small disabled={checking || loading} onClick={check}>
          {checking ? 'Checking local status…' : 'Check local status'}
        </Button>
        <p className="grow basis-80 text-hint text-xs">
          Local inspection and its fresh overview never initialize memory, pull, or run a model. Returning to this
          window also checks status. A verified clean local snapshot unlocks editing; remote synchronization remains
          separate.
        </p>
      </div>
    </div>
  </div>
)

/** Who comes back to the window may have put the repository in order elsewhere. */
export function useRecheckOnReturn(paused: boolean): void {
  // The store itself is taken, not a value from it, so recheckMemory is looked up when the event
  // comes.
  const store = useStoreApi()
  useEffect(() => {
    if (!paused) return
    // Lets the first return through at any time. Starting from 0 would swallow it during the
    // page's first five seconds, as performance.now() counts from the page's start.
    let checkedAt = Number.NEGATIVE_INFINITY
    function recheck() {
      // One return can fire both events, and visibilitychange also fires on hiding. After a check
      // at 10000 ms, a return at 14999 is ignored and one at 15000 is checked.
      if (document.visibilityState !== 'visible' || performance.now() - checkedAt < RECHECK_PAUSE_MS) return
      // Set before the request starts, so a second event can't slip in while the check is running.
      checkedAt = performance.now()
      void store.getState().recheckMemory()
    }
    window.addEventListener('focus', recheck)
    document.addEventListener('visibilitychange', recheck)
    // Runs when the pause ends or the component unmounts. A later pause starts with a fresh
    // checkedAt and is checked on the first return.
    return () => {
      window.removeEventListener('focus', recheck)
      document.removeEventListener('visibilitychange', recheck)
    }
  }, [paused, store])
}
