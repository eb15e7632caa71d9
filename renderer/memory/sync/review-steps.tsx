/*
 * Renders the steps of a reviewed save: choosing changes, approving their exact texts, and reading
 * the outcome. The components hold no state of their own; they read the review and hand ticks,
 * consent and clicks back to its methods. The proposal's button changes its task once the save has
 * been submitted, and the outcome is worded from the fields that came back.
 */
import {
  type MemoryInventory,
  type MemoryProposal,
  type MemorySaveOutcome,
  type MemorySnapshot,
  MOST_REVIEWED_FILES,
} from '../../../bridge/requests/memory.ts'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { CARD, Card } from '../../ui/layout/card.tsx'
import type { Review } from './use-memory-review.ts'

/**
 * Paths and hashes have few places to break, so they may wrap anywhere rather than widen the
 * panel.
 */
const Code = ({ children }: { children: string }) => <code className="wrap-anywhere font-mono text-xs">{children}</code>

/**
 * Blocked changes stay in the list with their reason, so the person sees why they can't be chosen.
 */
export function ChangeList({ review, inventory }: { review: Review; inventory: MemoryInventory }) {
  const { selected, busy } = review
  // At the limit the unticked boxes are turned off while the ticked ones stay usable; otherwise
  // nobody could swap one file for another. With eight ticked, unticking one leaves seven and
  // frees the rest that aren't blocked.
  const isFull = selected.length >= MOST_REVIEWED_FILES
  return (
    <>
      {inventory.changes.length === 0 && <p>No outstanding changes.</p>}
      <div className="-m-1 flex max-h-48 shrink-0 flex-col gap-1.5 overflow-y-auto p-1 empty:hidden">
        {inventory.changes.map(({ path, status, blocker }) => (
          <Checkbox
            key={`${status} ${path}`}
            label={
              <>
                <Code>{path}</Code> <span className="text-quiet">({status})</span>
                {blocker && <span className="text-warn"> — {blocker}</span>}
              </>
            }
            checked={selected.includes(path)}
            disabled={busy || !!blocker || (isFull && !selected.includes(path))}
            onChange={ticked => review.tick(path, ticked)}
          />
        ))}
      </div>
      <Button small look="first" className="w-fit" disabled={busy || selected.length === 0} onClick={review.preview}>
        Preview selected snapshots
      </Button>
    </>
  )
}

/**
 * One button serves two tasks. Before submission it saves and needs consent; afterwards it asks
 * for the outcome, so the same proposal can't be saved twice from here. Consent stays true once
 * its checkbox is gone, which keeps the button usable for the lookup.
 */
export function Proposal({ review, proposal }: { review: Review; proposal: MemoryProposal }) {
  const { submitted, consent, busy } = review
  return (
    <>
      <section
        aria-label="Exact snapshot preview"
        ref={scrollsByKeys}
        className="flex max-h-72 shrink-0 flex-col gap-2 overflow-y-auto"
      >
        {proposal.files.map(file => (
          <Snapshot key={file.path} file={file} />
        ))}
      </section>
      {!submitted && (
        <Checkbox
          label="I approve these exact current snapshots, including deletions. They supersede the selected files’ staged versions. Unselected staged and working changes stay untouched."
          checked={consent}
          disabled={busy}
          onChange={review.approve}
        />
      )}
      <Button
        small
        look={submitted ? 'normal' : 'first'}
        className="w-fit"
        disabled={busy || !consent}
        onClick={submitted ? review.checkOutcome : review.save}
      >
        {submitted ? 'Check save outcome' : 'Save approved snapshots'}
      </Button>
    </>
  )
}

/**
 * Null and empty text mean different things: null is a file that doesn't exist in that version and
 * shows as "(absent)", while '' shows as an empty box. A null after also replaces size and hash
 * with "deletion".
 */
function Snapshot({ file: { path, before, staged, after, bytes, sha256 } }: { file: MemorySnapshot }) {
  // The keys are the column headings, and their order here is the order on screen. The grid has
  // three columns, so a fourth text would wrap to a new row.
  const texts = { 'Committed before': before, 'Currently staged': staged, 'Current snapshot to save': after }
  return (
    <article className={`${CARD} p-4`}>
      <h3 className="wrap-anywhere font-medium font-mono">{path}</h3>
      <p className="wrap-anywhere text-hint text-xs">
        Current snapshot: {after === null ? 'deletion' : `${bytes} bytes · SHA-256 ${sha256}`}
      </p>
      <div className="mt-2 grid grid-cols-3 gap-2">
        {Object.entries(texts).map(([title, text]) => (
          <div key={title} className="flex flex-col gap-1">
            <h4 className="font-medium text-quiet text-xs">{title}</h4>
            <pre
              className={`wrap-anywhere flex-1 whitespace-pre-wrap rounded-control bg-well p-2 font-mono text-xs ${text === null ? 'text-hint italic' : ''}`}
            >
              {text ?? '(absent)'}
            </pre>
          </div>
        ))}
      </div>
    </article>
  )
}

/**
 * Partial on purpose of the lookup below: a sync value without a line here, such as not_attempted,
 * falls back to saying that no remote synchronization was attempted.
 */
const SYNC_LINES: Partial<Record<MemorySaveOutcome['sync'], string>> = {
  local_only: 'Local backend: no remote upload applies.',
  pending: 'Saved locally; remote upload has not been verified. Normal runtime synchronization remains separate.',
}

/** It stands below a long preview, so it's brought into sight. */
const show = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' })

/**
 * The card's ref is a function defined once outside the component, so rendering again doesn't hand
 * over a new one and scroll the card back into view.
 */
export function Outcome({ result }: { result: MemorySaveOutcome }) {
  // A commitSha outranks a candidateSha: with both present, the confirmed commit alone is shown.
  // The warning against repeating hangs on the state, not on which hash came back.
  const { message, token, commitSha, candidateSha, sync, state } = result
  return (
    <Card ref={show} role="status">
      <p className="font-medium">{message}</p>
      <p>
        Save receipt: <Code>{token}</Code>
      </p>
      {commitSha && (
        <p>
          Local commit receipt: <Code>{commitSha}</Code>
        </p>
      )}
      {candidateSha && !commitSha && (
        <p>
          Candidate only; publication not confirmed: <Code>{candidateSha}</Code>
        </p>
      )}
      <p className="text-quiet">{SYNC_LINES[sync] ?? 'No remote synchronization was attempted.'}</p>
      {state === 'uncertain' && (
        <p className="font-medium text-warn">Do not repeat this save. Check its receipt and Git history first.</p>
      )}
    </Card>
  )
}
