/*
 * Offers a downloaded update in a small card with its notes, a restart button and a way to put it
 * off. The store says which version is ready, the banner remembers which one was put off, and the
 * inner card runs the installation and shows its error.
 */
import { useState } from 'react'
import { useInstallUpdate } from '../../settings/install-update.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Failure } from '../../ui/states/failure.tsx'

/** An update that waits for a restart, until the person puts that version off. */
export function UpdateBanner() {
  const update = useAppStore(state => state.updateReady)
  const [later, setLater] = useState<string | null>(null)
  // Compares versions instead of keeping a plain flag: after "Later" on 1.2 the banner is hidden,
  // but when 1.3 becomes ready the two differ and it returns. The choice lives in this component's
  // state, so a new mount offers the same version again.
  if (!update || update.version === later) return null
  // The key gives each version a card of its own, so opened notes don't stay open for the next
  // one.
  return <Offer key={update.version} {...update} onLater={() => setLater(update.version)} />
}

function Offer({ version, notes, onLater }: { version: string; notes: string | null; onLater: () => void }) {
  const [showsNotes, setShowsNotes] = useState(false)
  const { restarting, error, install } = useInstallUpdate()

  return (
    <section
      aria-label="Update"
      className="mx-2.5 mb-2.5 flex shrink-0 flex-col items-start gap-2 rounded-box border border-line bg-card p-3 text-sm"
    >
      <p className="font-medium">Tallowmere {version} is ready</p>
      {notes && (
        <button
          type="button"
          aria-expanded={showsNotes}
          onClick={() => setShowsNotes(!showsNotes)}
          className="text-accent underline-offset-2 hover:underline"
        >
          {showsNotes ? "Hide what's new" : "What's new"}
        </button>
      )}
      {showsNotes && (
        <p
          // biome-ignore lint/a11y/noNoninteractiveTabindex: long notes are scrolled with the keyboard
          tabIndex={0}
          className="max-h-[20vh] w-full overflow-y-auto whitespace-pre-wrap break-words text-quiet leading-normal"
        >
          {notes}
        </p>
      )}
      <div className="flex gap-1.5">
        <Button small look="first" disabled={restarting} onClick={() => void install()}>
          {restarting ? 'Restarting…' : 'Restart to update'}
        </Button>
        <Button small look="plain" disabled={restarting} onClick={onLater}>
          Later
        </Button>
      </div>
      <Failure>{error}</Failure>
    </section>
  )
}
