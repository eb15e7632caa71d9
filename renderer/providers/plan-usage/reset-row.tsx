/*
 * Shows one reset and asks before it is spent. The first button only opens the question; the one
 * that confirms calls `onSpend`, and the request itself is the caller's work. Confirming doesn't
 * change the step, so the question stays, with its button busy, until the caller removes the row
 * or the person cancels.
 */
import { useState } from 'react'
import type { GptResetCredit } from '../../../bridge/records/plan-usage.ts'
import { Button } from '../../ui/button.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import { expiryWords, timeWords } from './usage-words.ts'

interface ResetRowProps {
  reset: GptResetCredit
  now: number
  /** A reset is being spent, this one or another. */
  busy: boolean
  onSpend: (reset: GptResetCredit) => void
}

export function ResetRow({ reset, now, busy, onSpend }: ResetRowProps) {
  // 'declined' looks like 'offered' but also returns the focus: Cancel held it and has just been
  // removed. A row shown for the first time is 'offered' and takes no focus.
  const [step, setStep] = useState<'offered' | 'asking' | 'declined'>('offered')
  // When there are no words for the expiry, the separating dot is left out with them.
  const expiry = expiryWords(reset.expiresAt, now)
  return (
    <li className="flex flex-col gap-2 rounded-control border border-line px-3 py-2">
      <div className="flex flex-wrap items-center justify-between gap-x-3 gap-y-2">
        <div className="min-w-0">
          <p className="font-medium">{reset.title ?? 'Usage reset'}</p>
          {reset.description && <p className="text-quiet">{reset.description}</p>}
          <p className="text-hint text-xs">
            Granted {timeWords(reset.grantedAt)}
            {expiry && ` · ${expiry}`}
          </p>
        </div>
        {step !== 'asking' && (
          <Button small ref={step === 'declined' ? takeFocus : null} disabled={busy} onClick={() => setStep('asking')}>
            Use this reset
          </Button>
        )}
      </div>
      {step === 'asking' && (
        <>
          <p>
            Use this reset now? It spends one of the resets on your ChatGPT plan, which can't be undone from here. It
            clears the limit you've hit — if you aren't limited right now, ChatGPT keeps the reset.
          </p>
          <div className="flex gap-2 pb-1">
            <Button small look="first" busy={busy} onClick={() => onSpend(reset)}>
              Yes, use this reset
            </Button>
            {/* A key that is pressed twice spends nothing. */}
            <Button small ref={takeFocus} disabled={busy} onClick={() => setStep('declined')}>
              Cancel
            </Button>
          </div>
        </>
      )}
    </li>
  )
}
