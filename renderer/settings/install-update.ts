/*
 * Gives a component the action that installs an update, with the state needed to show its progress
 * or failure.
 */
import { useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'

/**
 * A failure whose text is blank after trimming gets the general sentence, so the user never sees
 * an empty error.
 */
const updateFailureText = (failure: unknown) =>
  requestFailure(failure).trim() || 'The update could not be installed. Try again in a moment.'

/** Installs the update that waits. Once that has begun, the window goes with the application. */
export function useInstallUpdate() {
  const bridge = useBridge()
  const [restarting, setRestarting] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function install(): Promise<void> {
    setRestarting(true)
    setError(null)
    try {
      await bridge.installUpdate()
    } catch (failure) {
      // Only a failure resets restarting; after success it stays true.
      setError(updateFailureText(failure))
      setRestarting(false)
    }
  }

  return { restarting, error, install }
}
