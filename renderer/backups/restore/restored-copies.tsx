/*
 * Lists the restored copies behind a disclosure whose summary is their count, and opens the
 * actions of a copy within its row. The open row is held as a single receipt ID, so opening one
 * closes the other. The copies come from the caller, and `onHandover` is passed on to the row's
 * actions.
 */
import { useState } from 'react'
import type { RecoveryCopyInfo } from '../../../bridge/requests/recovery.ts'
import { Button } from '../../ui/button.tsx'
import { counted } from '../../ui/counted.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { messageTime } from '../../ui/relative-time.ts'
import { RecoveryActions } from './recovery-actions.tsx'

interface RestoredCopiesProps {
  copies: RecoveryCopyInfo[]
  /**
   * Disables the buttons that open and close a row; a row already open stays open meanwhile.
   */
  disabled: boolean
  onHandover(): void
}

export function RestoredCopies({ copies, disabled, onHandover }: RestoredCopiesProps) {
  /** The receipt of the one whose actions are shown. */
  const [openCopy, setOpenCopy] = useState<string | null>(null)
  // Has to come after the hook, since React needs the same hooks in the same order on every
  // render.
  if (copies.length === 0) return null
  return (
    <Disclosure summary={counted(copies.length, 'restored copy', 'restored copies')}>
      {() => (
        <ul className="ml-5 divide-y divide-line">
          {copies.map(copy => {
            // The state 'active' means that this copy has taken over. An ID with any other state,
            // or with none, is shown as an unfinished handover, and a copy with neither gets no
            // label.
            const { receiptId, createdAt, targetAgentId, handoverId, handoverState } = copy
            // The receipt ID is also the row's key, so it must be unique among the copies.
            const isOpen = openCopy === receiptId
            // A handover, finished or not, adds rolling back to the label.
            const opening = handoverId ? 'Open or roll back…' : 'Open this copy…'
            return (
              <li key={receiptId} className="flex flex-col gap-1 py-2 text-sm">
                <div className="flex flex-wrap items-center gap-x-3">
                  <span className="font-medium">{`Restored ${messageTime(createdAt) ?? ''}`}</span>
                  <span className="min-w-0 flex-1 basis-24 truncate font-mono text-quiet text-xs" title={targetAgentId}>
                    {targetAgentId}
                  </span>
                  {handoverState === 'active' && <span className="text-quiet">this copy has taken over</span>}
                  {handoverId && handoverState !== 'active' && (
                    <span className="text-warn">a handover to this copy is unfinished</span>
                  )}
                  <Button
                    small
                    look="plain"
                    aria-expanded={isOpen}
                    disabled={disabled}
                    onClick={() => setOpenCopy(isOpen ? null : receiptId)}
                  >
                    <span className="text-accent">{isOpen ? 'Close' : opening}</span>
                  </Button>
                </div>
                {isOpen && <RecoveryActions receiptId={receiptId} known={copy} onHandover={onHandover} />}
              </li>
            )
          })}
        </ul>
      )}
    </Disclosure>
  )
}
