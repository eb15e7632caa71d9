import { useRef, useState } from 'react'
import { ownerOf } from '../../../store/connection/backend-identity.ts'
import { requestFailure } from '../../../store/request-failure.ts'
import { useBridge, useStoreApi } from '../../../store/use-app-store.tsx'
import { useIsShown } from '../../../ui/use-is-shown.ts'

interface PromptLockOptions {
  agentId: string
  /** A save runs, or the prompt has edits that aren't saved. */
  isInUse: boolean
  /** The prompt as it is now stored. */
  onRead: (system: string | null) => void
}

/**
 * Between the start of an upgrade and the next reading of the prompt, nobody knows what is stored: until then it can't be
 * edited or saved.
 */
export function usePromptLock({ agentId, isInUse, onRead }: PromptLockOptions) {
  const bridge = useBridge()
  const store = useStoreApi()
  const isShown = useIsShown()
  /** These count at once, before the screen is drawn again. */
  const now = useRef({ locked: false, upgrading: false, reading: false }).current
  const [isLocked, setLocked] = useState(false)
  const [isReading, setReading] = useState(false)
  const [readError, setReadError] = useState<string | null>(null)
  const [upgradeError, setUpgradeError] = useState<string | null>(null)
  const [isConfirmed, setConfirmed] = useState(false)
  const [backupPath, setBackupPath] = useState<string | null>(null)

  const [owner] = useState(() => ownerOf(store.getState()))
  const isCurrent = () => isShown() && ownerOf(store.getState()) === owner

  /** Before an upgrade is sent; false when it may not be. */
  function lock(): boolean {
    if (!isCurrent() || now.locked || isInUse) return false
    now.locked = true
    now.upgrading = true
    setLocked(true)
    setReadError(null)
    setUpgradeError(null)
    setConfirmed(false)
    return true
  }

  async function read(): Promise<void> {
    if (!isCurrent() || !now.locked || now.upgrading || now.reading) return
    now.reading = true
    setReading(true)
    setReadError(null)
    try {
      const { id, system } = await bridge.getAgent(agentId)
      if (!isCurrent()) return
      if (id !== agentId || (typeof system !== 'string' && system !== null)) {
        throw new Error("The runtime did not return this agent's authoritative system prompt.")
      }
      onRead(system)
      now.locked = false
      setLocked(false)
    } catch (failure) {
      if (isCurrent()) setReadError(requestFailure(failure))
    } finally {
      now.reading = false
      if (isCurrent()) setReading(false)
    }
  }

  /** The upgrade was confirmed, and the old prompt is kept at `path`. */
  async function restored(path: string): Promise<void> {
    if (!isCurrent()) return
    now.upgrading = false
    setBackupPath(path)
    setConfirmed(true)
    await read()
  }

  /** The upgrade failed; it may have reached the companion all the same. */
  async function uncertain(message: string): Promise<void> {
    if (!isCurrent()) return
    now.upgrading = false
    setUpgradeError(message)
    setConfirmed(false)
    await read()
  }

  return { isLocked, isReading, readError, upgradeError, isConfirmed, backupPath, lock, read, restored, uncertain }
}

export type PromptLock = ReturnType<typeof usePromptLock>
