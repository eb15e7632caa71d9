/*
 * Shows how a restore ended, in a box coloured by success or failure. `RestoreOutcome` gives the
 * headline, the error and the ID of the copy; `OutcomeDetails`, behind a fold, adds the Git
 * ancestry, the parts and the ID mappings, which `Mappings` renders in batches. A failed result
 * may still name a copy, so the lines about it depend on both `ok` and the ID.
 */
import { useState } from 'react'
import type { GitAncestry, RecoveryMapping, RestoreResult } from '../../../bridge/records/recovery.ts'
import { Button } from '../../ui/button.tsx'
import { announceWords } from '../../ui/keyboard/announce.ts'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { groupPartsByKind } from '../notes/grouping.ts'
import { NoChats } from '../notes/no-chats.tsx'
import { Unrestored } from '../notes/notes.tsx'
import { Fold, Items, Lines, List } from './lists.tsx'
import { coverageText, grouped, INERT_ANCESTRY, mappingText } from './wording.ts'

/**
 * States facts after the run, where the preview's table speaks of conditions.
 */
const ACTUAL_ANCESTRY: Record<GitAncestry, string> = {
  restored: 'restored and verified',
  inert: INERT_ANCESTRY,
  unavailable: 'unavailable',
}

/**
 * The cloud failure text warns of a leftover copy whether or not the result names one.
 */
const HEADLINES = {
  local: {
    done: 'Local copy restored.',
    failed: 'The restore did not complete. Nothing in your backup or in Cloud was changed.',
  },
  cloud: {
    done: 'Copy restored on Ruror Oviva.',
    failed:
      'The restore did not complete. Your companion and your backup were not changed. An unfinished copy may exist on Ruror Oviva.',
  },
}

interface RestoreOutcomeProps {
  result: RestoreResult
  /**
   * Only its value at mount counts for the headline, as `useState` ignores its argument on later
   * renders.
   */
  onCloud: boolean
  /** The backup had no chat to restore. */
  withoutChats: boolean
}

export function RestoreOutcome({ result, onCloud, withoutChats }: RestoreOutcomeProps) {
  // On a failure, a copy ID means an unfinished copy. It is described as kept and inactive, with a
  // second line saying that another try does not continue it.
  const { ok, error, destinationAgentId: copy, restoredParts, contextCoverage } = result
  // What happened stays true when the person changes the connection afterwards.
  const [headlines] = useState(onCloud ? HEADLINES.cloud : HEADLINES.local)
  // A restore without chats did succeed, but is shown in the warning colour and with the `NoChats`
  // notice. On a failure this value is not used.
  const done = withoutChats ? 'text-warn' : 'text-good'
  return (
    <div className={`flex flex-col gap-1.5 rounded-box p-3 ${ok ? 'border border-line bg-card' : 'bg-bad-tint'}`}>
      <p role="status" ref={announceWords} className={`font-semibold ${ok ? done : 'text-bad'}`}>
        {ok ? headlines.done : headlines.failed}
      </p>
      {ok && withoutChats && <NoChats />}
      {error && (
        <p ref={announceWords} className="text-bad">
          {error}
        </p>
      )}
      {copy && <p>{ok ? `Copy: ${copy}` : `The unfinished copy is kept, inactive, so nothing is lost: ${copy}`}</p>}
      {copy && !ok && <p>Trying again makes a new copy; this one stays until you remove it.</p>}
      {ok && <p>{`${restoredParts.length} pieces restored. ${coverageText(contextCoverage)}`}</p>}
      <Fold title="Details">{() => <OutcomeDetails {...result} />}</Fold>
    </div>
  )
}

function OutcomeDetails(result: RestoreResult) {
  const { ok, restoredParts, mappings } = result
  // A failure gets no count here, though the list below still names whatever parts the result
  // holds.
  const outcome = ok
    ? `${restoredParts.length} pieces restored.`
    : 'The restore did not complete. The copy above is unfinished.'
  return (
    <>
      <p>{`Actual Git ancestry: ${ACTUAL_ANCESTRY[result.gitAncestry]}.`}</p>
      <p>{`${outcome} Source untouched. ${coverageText(result.contextCoverage)} Complete active context rehydrated: ${result.activeContextRehydrated ? 'yes' : 'no'}.`}</p>
      <List>
        <Items lines={groupPartsByKind(restoredParts).map(({ text }) => `Restored: ${text}`)} />
        <Unrestored parts={result.unrestoredParts} />
      </List>
      {mappings.length > 0 && (
        <Fold title={`How the old IDs map to the new ones (${grouped(mappings.length)})`}>
          {() => <Mappings mappings={mappings} />}
        </Fold>
      )}
    </>
  )
}

/**
 * Both the first batch and the step: with 1,200 mappings the list shows 500, then 1,000, then all
 * 1,200. The limit is then 1,500, past the length, and the button goes.
 */
const AT_ONCE = 500

/** There is one for every message, and so may be tens of thousands. */
function Mappings({ mappings }: { mappings: RecoveryMapping[] }) {
  // The list is cut before it is mapped, so text is built only for the rows on show.
  const [shown, setShown] = useState(AT_ONCE)
  return (
    <div ref={scrollsByKeys} className="max-h-72 overflow-auto">
      <Lines lines={mappings.slice(0, shown).map(mappingText)} />
      {shown < mappings.length && (
        <Button small look="plain" onClick={() => setShown(shown + AT_ONCE)}>
          Show more
        </Button>
      )}
    </div>
  )
}
