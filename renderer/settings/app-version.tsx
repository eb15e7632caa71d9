/*
 * Reads the version of the running app and, except on a Mac, offers updates. The version comes
 * over the bridge once per mount. Updates have two sources: the store says when one is ready to
 * install, and a check by hand leaves its answer in local state. Both meet in `outcome`, which
 * becomes the sentence under the button unless the install has an error to show.
 */
import { useEffect, useState } from 'react'
import type { UpdateCheck } from '../../bridge/records/connection.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Card } from '../ui/layout/card.tsx'
import { useInstallUpdate } from './install-update.ts'

/** Null until it is known, and for good when it can't be read. */
export function useAppVersion(): string | null {
  const bridge = useBridge()
  const [version, setVersion] = useState<string | null>(null)
  useEffect(() => {
    // A failed read is swallowed and leaves null, so callers can't tell it from a read that is
    // still under way.
    bridge.getAppVersion().then(setVersion, () => {})
  }, [bridge])
  return version
}

/** The version that runs, and the way to a newer one. */
export function AppVersion() {
  const isMac = useBridge().platform === 'darwin'
  const version = useAppVersion()
  // Without a version the whole card stays away, and the update button with it.
  if (!version) return null
  return (
    <Card as="section" aria-label="Version" className="items-start">
      <p className="text-quiet leading-normal">
        <span className="text-ink">Tallowmere {version}.</span>{' '}
        {isMac ? 'Mac diagnostic builds are updated manually.' : 'Updates download by themselves in the installed app.'}
      </p>
      {!isMac && <Updates />}
    </Card>
  )
}

function Updates() {
  const bridge = useBridge()
  const ready = useAppStore(state => state.updateReady)
  const { restarting, error, install } = useInstallUpdate()
  const [checking, setChecking] = useState(false)
  // The answer to the last check by hand, null before one and while one runs. If it says 2.1 is
  // downloading and the store then reports 2.1 as ready, the line turns to "Version 2.1 is ready."
  // without another check.
  const [found, setFound] = useState<UpdateCheck | null>(null)
  // What was downloading when the person asked may have come since.
  const outcome = ready && found?.status === 'downloading' ? { ...ready, status: 'ready' as const } : found

  async function check() {
    setChecking(true)
    setFound(null)
    // Makes a rejected request an ordinary outcome, so the line below can draw it and the button
    // is freed as after any other answer.
    const failed = (failure: unknown): UpdateCheck => ({ status: 'error', message: requestFailure(failure) })
    setFound(await bridge.checkForUpdates().catch(failed))
    setChecking(false)
  }

  return (
    <>
      {ready ? (
        <Button
          look="first"
          disabled={restarting}
          onClick={() => {
            // Drops the old answer, so that it doesn't stand beside the restart.
            setFound(null)
            void install()
          }}
        >
          {restarting ? 'Restarting…' : `Restart to update to ${ready.version}`}
        </Button>
      ) : (
        <Button disabled={checking} onClick={() => void check()}>
          {checking ? 'Checking…' : 'Check for updates'}
        </Button>
      )}
      <p role="status" className="text-quiet leading-normal empty:hidden">
        {error ?? (outcome && describeCheck(outcome))}
      </p>
    </>
  )
}

function describeCheck(check: UpdateCheck): string {
  switch (check.status) {
    case 'up-to-date':
      return 'You have the latest version.'
    case 'downloading':
      return `Version ${check.version} is downloading. A "Restart to update" button appears here when it's ready.`
    case 'ready':
      return `Version ${check.version} is ready.`
    case 'not-installed':
      return 'Updates work in the installed app, not in development.'
    // Takes the 'error' status, the one that carries a message.
    default:
      return `Couldn't check for updates: ${check.message}`
  }
}
