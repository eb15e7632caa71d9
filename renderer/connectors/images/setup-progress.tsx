/*
 * Shows the current state of a setup: its message, a bar while a share of a download is known, and
 * a code or sign-in page when the person has to act. It holds no state of its own, so each update
 * redraws it from the props alone. The cancel button is there in every state, including before the
 * first update.
 */
import type { ImageSetupState } from '../../../bridge/events.ts'
import { Button } from '../../ui/button.tsx'
import { ExternalIcon } from '../../ui/icons.tsx'
import { ProgressBar } from '../../ui/states/progress-bar.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { catchFocus } from '../../ui/take-focus.ts'

/** How far a setup is, and what the person has to do for it. */
export function SetupProgress({ state, onCancel }: { state: ImageSetupState | null; onCancel: () => void }) {
  // A null state, as before the first update, gives 'Starting…' and no bar. The defaults replace
  // only undefined, so an empty message stays empty. A progress of 0 still shows a bar, since only
  // null hides it.
  const { message = 'Starting…', progress = null, code, url } = state ?? {}
  return (
    <div
      ref={catchFocus}
      tabIndex={-1}
      className="flex w-full flex-col gap-3 rounded-box border border-line bg-panel p-3 outline-none"
    >
      {/* A download's percents are told by its bar. */}
      <p role={progress === null ? 'status' : undefined} className="wrap-anywhere flex items-center gap-2 tabular-nums">
        <Spinner size={14} />
        {message}
      </p>
      {progress !== null && <ProgressBar label="Download" percent={Math.round(progress * 100)} />}
      {code && (
        <div className="flex flex-col gap-1">
          <p>Type this one-time code on the page:</p>
          <p className="w-fit select-all font-mono font-semibold text-2xl tracking-widest">{code}</p>
          <p className="text-quiet">
            Only continue if you started this sign-in here. If a website or someone else gave you a code, cancel.
          </p>
        </div>
      )}
      <div className="flex flex-wrap gap-2">
        {url && (
          <Button small look="first" role="link" onClick={() => window.open(url)}>
            Open the ChatGPT sign-in page
            <ExternalIcon size={14} />
          </Button>
        )}
        <Button small onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  )
}
