/*
 * Shows the reviewed save either as one button or as the open review with its steps. The state and
 * the requests live in useMemoryReview; the parts here render it and call its methods. Once open,
 * the review goes from the list of changes to the proposal, with progress, failure and outcome
 * below. The receipt lookup at the bottom works without going through those steps.
 */
import { useState } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { ShieldIcon } from '../../ui/icons.tsx'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { Failure } from '../../ui/states/failure.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import { ChangeList, Outcome, Proposal } from './review-steps.tsx'
import { type Review, useMemoryReview } from './use-memory-review.ts'

const LABEL = 'Human-reviewed memory save'
const START = 'Review and save changes'
/**
 * Checks length and characters alone: 36 lower-case hex digits or hyphens in any arrangement. A
 * match doesn't mean that such a receipt exists.
 */
const RECEIPT = /^[0-9a-f-]{36}$/

interface MemoryReviewPanelProps {
  agentId: string
  /** Where its one button waits while nothing calls for a review. */
  restsIn?: HTMLElement | null
}

/**
 * The hooks run before the early return, so their order is the same whether the review is open or
 * closed.
 */
export function MemoryReviewPanel({ agentId, restsIn }: MemoryReviewPanelProps) {
  const review = useMemoryReview(agentId)
  const opener = useOpener(review.open)
  if (review.open) return <OpenReview review={review} />
  const closed = (
    <section aria-label={LABEL} className={restsIn ? '' : 'pl-7'}>
      <Button ref={opener} small look={restsIn ? 'plain' : 'first'} title={START} onClick={review.start}>
        {/* In a narrow header its words would push out the title. */}
        {restsIn && <ShieldIcon className="min-[900px]:hidden" />}
        <span className={restsIn ? 'max-[900px]:sr-only' : ''}>{START}</span>
      </Button>
    </section>
  )
  // The portal moves just the closed button into restsIn. An open review is rendered in the
  // panel's own place, where there is room for it.
  return restsIn ? createPortal(closed, restsIn) : closed
}

function OpenReview({ review }: { review: Review }) {
  // The inventory stays set once a proposal arrives, so the proposal has to be what hides the
  // list. If a preview fails there is still no proposal, and the list stays with its ticks.
  const { inventory, proposal, busy, error, result } = review
  // Kept here and not in the review's state, so the typed receipt outlasts "Start a new review"
  // but goes when closing unmounts this component.
  const [receiptId, setReceiptId] = useState('')
  return (
    <section
      ref={takeFocus}
      tabIndex={-1}
      data-reviewing
      aria-label={LABEL}
      className="flex flex-col gap-3 border-line text-sm leading-normal outline-none not-first:border-t not-first:pt-3"
    >
      <div>
        <p className="font-medium">Choose exact current file snapshots to save. No model runs or credits are used.</p>
        <p className="text-quiet">
          Up to 8 UTF-8 Markdown files, 32 KiB each and 64 KiB combined preview. Secrets, binary files, CRLF conversion,
          conflicts and unsupported Git layouts are blocked. Local save and remote sync are separate outcomes.
        </p>
      </div>
      {inventory && !proposal && <ChangeList review={review} inventory={inventory} />}
      {proposal && <Proposal review={review} proposal={proposal} />}
      {busy && (
        <p role="status" className="text-quiet">
          Checking the reviewed operation…
        </p>
      )}
      <Failure>{error}</Failure>
      {result && <Outcome result={result} />}
      <div className="flex flex-wrap items-end gap-2">
        <Field
          code
          label="Retained save receipt ID"
          maxLength={36}
          className="w-80"
          value={receiptId}
          onChange={({ target }) => setReceiptId(target.value)}
        />
        <Button
          className="mr-auto"
          disabled={busy || !RECEIPT.test(receiptId)}
          onClick={() => review.lookUp(receiptId)}
        >
          Look up retained outcome
        </Button>
        <Button disabled={busy} onClick={review.start}>
          Start a new review
        </Button>
        <Button disabled={busy} onClick={review.close}>
          Close review
        </Button>
      </div>
    </section>
  )
}
