// Creates a follow-up by hand, or changes the one being edited.

import { useState } from 'react'
import type { Followup } from '../../bridge/records/followups.ts'
import { ZonedDateTime } from '../presence/planning/zone-fields.tsx'
import { draftKey } from '../store/kept-drafts.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Chevron, QuietToggle } from '../ui/disclosure.tsx'
import { Field, TextArea } from '../ui/forms/field.tsx'
import { FormButtons } from '../ui/forms/form-sheet.tsx'
import { CARD } from '../ui/layout/card.tsx'
import { type KeptForm, useKeptForm } from '../ui/use-kept-form.ts'
import { explicitInstant } from './explicit-instant.ts'
import type { Followups } from './use-followups.ts'

const WEEK_MS = 7 * 86_400_000

/**
 * The four fields a user can set. A whole `Followup` has them too, so `Fields` can show a stored
 * item and a new one alike.
 */
type ItemDraft = Pick<Followup, 'summary' | 'action' | 'notBefore' | 'expiresAt'>

interface ItemFormProps {
  followups: Followups
  /** The item that is being changed, as it reads by now. */
  editing: KeptForm<Followup>
}

export function ItemForm({ followups, editing }: ItemFormProps) {
  const { agentId, chatId } = followups
  // The new item's draft has its own key from chat and agent, apart from `editing`. Opening an
  // edit therefore leaves a half-typed new item as it was, and it is back once the edit closes.
  const made = useKeptForm<ItemDraft>(draftKey(`followup ${chatId}`, agentId))
  // Read on the first render only: a kept draft with a summary or an action starts unfolded, while
  // one in which only the times were changed starts folded.
  const [isKeptOpen, keepOpen] = useState(Boolean(made.draft?.summary || made.draft?.action))
  // An edit holds the form open whatever the toggle says. A toggle during an edit only sets what
  // applies once the edit has closed.
  const isOpen = isKeptOpen || editing.draft !== null

  return (
    <div data-part>
      <QuietToggle open={isOpen} onToggle={keepOpen}>
        <Chevron open={isOpen} />
        {editing.draft ? 'Edit follow-up' : 'Create a follow-up'}
      </QuietToggle>
      {/* Folding it away loses nothing that was typed. */}
      <div hidden={!isOpen}>
        {editing.draft ? (
          <Fields
            key={editing.opening}
            followups={followups}
            form={editing}
            draft={editing.draft}
            edited={editing.draft}
          />
        ) : (
          <NewItem followups={followups} form={made} />
        )}
      </div>
    </div>
  )
}

/** Its form is kept from the first key on. */
function NewItem({ followups, form }: { followups: Followups; form: KeptForm<ItemDraft> }) {
  // Passed as an initialiser, so the default expiry is worked out once per mount. Calling
  // `newItem()` in each render would let the shown expiry creep forward with the clock.
  const [blank] = useState(newItem)
  // Without a draft there is nothing to merge into, so the first change brings the whole blank
  // item along. Typing "a" as the summary sends that summary with an empty action, no start and
  // the default expiry; later changes send just their own field.
  const change = (fields: Partial<ItemDraft>) => form.change(form.draft ? fields : { ...blank, ...fields })
  return <Fields followups={followups} form={{ ...form, change }} draft={form.draft ?? blank} />
}

interface FieldsProps {
  followups: Followups
  form: Pick<KeptForm<ItemDraft>, 'change' | 'close' | 'save' | 'saving'>
  draft: ItemDraft
  edited?: Followup
}

/**
 * `edited` alone tells the two modes apart: it picks the labels, the first focus, the discard
 * button and the bridge call in `save`.
 */
function Fields({ followups, form, draft, edited }: FieldsProps) {
  const bridge = useBridge()
  const { agentId, chatId, view, busy, run } = followups
  const { timezone } = followups.policy
  const { summary, action, notBefore, expiresAt } = draft
  // Without a `view` the chat's follow-ups have not been read yet, so nothing can be typed or sent
  // until then.
  const disabled = busy || form.saving || !view

  async function save() {
    // An expiry equal to the start is refused as well: 09:00 to 09:00 fails, 09:00 to 09:01
    // passes. With no start there is nothing to compare. Throwing here comes before the bridge
    // call, so the draft is untouched.
    if (notBefore && Date.parse(expiresAt) <= Date.parse(notBefore)) throw new Error('Expiry must be after the start.')
    const fields = {
      summary: summary.trim(),
      action: action.trim(),
      notBefore: notBefore ? explicitInstant(notBefore) : null,
      expiresAt: explicitInstant(expiresAt),
      timezone,
    }
    // Only a new item gets these source fields, which mark it as made by hand at this moment. An
    // update sends `fields` alone and so says nothing about the item's source.
    const source = { eventAt: null, sourceMessageId: 'manual', sourceAt: new Date().toISOString() }
    // The call is handed over as a function so that the form can run it as its own save, with
    // `form.saving` locking the fields. An update names the item by its id together with the
    // revision held in the edited draft.
    await form.save(() =>
      edited
        ? bridge.updateFollowup(agentId, chatId, edited.id, edited.revision, fields)
        : bridge.createFollowup(agentId, chatId, { ...fields, ...source }),
    )
  }

  return (
    <form
      aria-label={edited ? 'Edit follow-up' : 'Create a follow-up'}
      className={`${CARD} p-4`}
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        void run(save)
      }}
    >
      <fieldset disabled={disabled} className="flex min-w-0 flex-col gap-4">
        <Field
          label="Summary"
          required
          maxLength={1000}
          autoFocus={edited !== undefined}
          value={summary}
          onChange={event => form.change({ summary: event.target.value })}
        />
        <TextArea
          label="Action"
          required
          maxLength={1000}
          value={action}
          onChange={event => form.change({ action: event.target.value })}
        />
        <ZonedDateTime
          label="Not before (optional)"
          timezone={timezone}
          value={notBefore ?? ''}
          onChange={notBefore => form.change({ notBefore })}
        />
        <ZonedDateTime
          label="Expires at"
          required
          timezone={timezone}
          value={expiresAt}
          onChange={expiresAt => form.change({ expiresAt })}
        />
        <FormButtons>
          {edited && (
            <Button look="plain" disabled={disabled} onClick={form.close}>
              Discard edit
            </Button>
          )}
          <Button type="submit" look="first" disabled={disabled || !summary.trim() || !action.trim()}>
            {edited ? 'Save edit' : 'Create'}
          </Button>
        </FormButtons>
      </fieldset>
    </form>
  )
}

/** To the minute, since the field would show every millisecond. */
const inAWeek = () => new Date(new Date(Date.now() + WEEK_MS).setUTCSeconds(0, 0)).toISOString()

/**
 * `setUTCSeconds(0, 0)` returns a number of milliseconds, hence the second `new Date` around it in
 * `inAWeek`. A form opened at 10:15:42.123 UTC gets an expiry of 10:15:00.000 UTC seven days
 * later.
 */
const newItem = (): ItemDraft => ({ summary: '', action: '', notBefore: null, expiresAt: inAWeek() })
