/*
 * Leads a person through the steps in STEPS, from questions over a review of the files to the
 * creation itself. Answers, edits, the current step and the creation choices sit in one saved
 * record, which the pages alter through partial changes. Files, missing fields and unready files
 * are derived from that record on each render, so they can't drift from the answers. Only a
 * successful creation discards the record.
 */
import { useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { Note } from '../../ui/layout/prose.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Page } from '../page.tsx'
import { useCreation } from '../use-creation.ts'
import { CreatePage } from './create-page.tsx'
import { companionCreation, companionFiles, unreadyFiles } from './memory-seeds.ts'
import { QuestionPage } from './question-page.tsx'
import { listOfLabels, missingFields, STEP_FIELDS, STEPS, type StepId } from './questions.ts'
import { ReviewPage } from './review-page.tsx'
import { useSavedDraft } from './saved-draft.ts'
import { StepBar } from './step-bar.tsx'

/** Asks who a new companion is to be, and makes it with a memory written from the answers. */
export function CompanionBuilder({ onClose, onBack }: { onClose: () => void; onBack: () => void }) {
  const { saved, change, discard } = useSavedDraft()
  const { busy, making, error, create, clearError } = useCreation(onClose)
  // Kept here because the review page is unmounted on other steps: the chosen tab survives a trip
  // to another step and back.
  const [shownFile, setShownFile] = useState('persona')
  const { draft, edits, step } = saved
  // A name of blanks alone counts as none, just as in missingFields.
  const name = draft.agentName.trim()
  const files = companionFiles(draft, edits)
  const missing = missingFields(draft)
  const unready = unreadyFiles(files)
  // Back and Next go to the neighbours of this index. At 0 Back leaves the builder, and the last
  // step offers no Next, so neither reaches outside STEPS.
  const place = STEPS.findIndex(({ id }) => id === step)

  // A failure from the last attempt is cleared, so it doesn't follow the person to another page.
  function open(next: StepId) {
    clearError()
    change({ step: next })
  }

  async function createCompanion() {
    // The spread adds coreMemory, and a systemPrompt only for the 'companion' preset.
    const wish = { name, model: saved.model, ...companionCreation(files, saved.preset, saved.personal) }
    // When create reports no success the answers stay for another try.
    if (await create(wish)) discard()
  }

  // The step is the key of the scrolling part, so each page is mounted afresh: it starts at its
  // top, and QuestionPage decides anew whether its optional part is open.
  return (
    <div className="flex h-full flex-col">
      <StepBar current={step} onOpen={open} />
      <div key={step} className="-mx-5 min-h-0 flex-1 overflow-y-auto px-2.5 py-5 [scrollbar-gutter:stable_both-edges]">
        <Page label={STEPS[place]!.label} className="mx-auto flex max-w-2xl flex-col gap-5">
          {step === 'review' ? (
            <ReviewPage
              {...{ files, edits }}
              onEdit={edits => change({ edits })}
              shown={shownFile}
              onShow={setShownFile}
            />
          ) : step === 'create' ? (
            <CreatePage {...{ name, saved, missing, unready, onClose }} onChange={change} />
          ) : (
            <QuestionPage
              step={step}
              draft={draft}
              onAnswer={(field, answer) => change({ draft: { ...draft, [field]: answer } })}
            />
          )}
        </Page>
      </div>
      <footer className="-mx-5 flex flex-col gap-2 border-line border-t px-5 pt-3">
        <Failure>{error}</Failure>
        {making && making !== name.trim() && <Note>{making} is still being created.</Note>}
        <NeededHere step={step} missing={missing} />
        <div className="flex gap-2">
          {place === 0 ? (
            <Button look="plain" className="-ml-3.5 mr-auto" disabled={busy} onClick={onBack}>
              ← Other ways to start
            </Button>
          ) : (
            <Button look="plain" className="-ml-3.5 mr-auto" disabled={busy} onClick={() => open(STEPS[place - 1]!.id)}>
              ← Back
            </Button>
          )}
          <Button look="plain" disabled={busy} onClick={onClose}>
            Close
          </Button>
          {step === 'create' ? (
            <Button
              look="first"
              busy={busy}
              disabled={missing.length > 0 || unready.length > 0}
              // It stands where "Next" was: the second half of a double click there isn't meant for it.
              onClick={({ detail: clicks }) => clicks < 2 && createCompanion()}
            >
              <span className="max-w-60 truncate">{busy ? 'Creating' : `Create ${name || 'companion'}`}</span>
            </Button>
          ) : (
            <Button look="first" onClick={() => open(STEPS[place + 1]!.id)}>
              Next
            </Button>
          )}
        </div>
      </footer>
    </div>
  )
}

function NeededHere({ step, missing }: { step: StepId; missing: ReturnType<typeof missingFields> }) {
  if (step === 'review' || step === 'create') return null
  // The missing fields come from all steps. With both names unanswered, the 'human' page lists
  // only "your name".
  const here = missing.filter(field => STEP_FIELDS[step].includes(field))
  return here.length > 0 && <p className="text-quiet text-sm">Needed on this page: {listOfLabels(here)}</p>
}
