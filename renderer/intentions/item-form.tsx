// Creates a follow-up by hand, or changes the one being edited.

import { useState } from 'react'
import type { Followup } from '../../bridge/records/followups.ts'
import { ZonedDateTime } from '../presence/planning/zone-fields.tsx'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Chevron, QuietToggle } from '../ui/disclosure.tsx'
import { Field, TextArea } from '../ui/forms/field.tsx'
import { FormButtons } from '../ui/forms/form-sheet.tsx'
import { CARD } from '../ui/layout/card.tsx'
import { explicitInstant } from './explicit-instant.ts'
import type { Followups } from './use-followups.ts'

const WEEK_MS = 7 * 86_400_000

interface ItemFormProps {
  followups: Followups
  editing: Followup | null
  onReset: () => void
}

export function ItemForm({ followups, editing, onReset }: ItemFormProps) {
  const [isKeptOpen, keepOpen] = useState(false)
  const [version, setVersion] = useState(0)
  const isOpen = isKeptOpen || editing !== null

  function reset() {
    setVersion(version + 1)
    onReset()
  }

  return (
    <div data-part>
      <QuietToggle open={isOpen} onToggle={keepOpen}>
        <Chevron open={isOpen} />
        {editing ? 'Edit follow-up' : 'Create a follow-up'}
      </QuietToggle>
      {/* Folding it away loses nothing that was typed. */}
      <div hidden={!isOpen}>
        <Fields
          key={[editing?.id, editing?.revision, version].join()}
          followups={followups}
          editing={editing}
          onReset={reset}
        />
      </div>
    </div>
  )
}

function Fields({ followups, editing, onReset }: ItemFormProps) {
  const bridge = useBridge()
  const { agentId, chatId, view, busy, run } = followups
  const { timezone } = followups.policy
  const [summary, setSummary] = useState(editing?.summary ?? '')
  const [action, setAction] = useState(editing?.action ?? '')
  const [notBefore, setNotBefore] = useState(editing?.notBefore ?? '')
  const [expiresAt, setExpiresAt] = useState(() => editing?.expiresAt ?? inAWeek())
  const disabled = busy || !view

  async function save() {
    if (notBefore && Date.parse(expiresAt) <= Date.parse(notBefore)) throw new Error('Expiry must be after the start.')
    const fields = {
      summary: summary.trim(),
      action: action.trim(),
      notBefore: notBefore ? explicitInstant(notBefore) : null,
      expiresAt: explicitInstant(expiresAt),
      timezone,
    }
    const source = { eventAt: null, sourceMessageId: 'manual', sourceAt: new Date().toISOString() }
    if (editing) await bridge.updateFollowup(agentId, chatId, editing.id, editing.revision, fields)
    else await bridge.createFollowup(agentId, chatId, { ...fields, ...source })
    onReset()
  }

  return (
    <form
      aria-label={editing ? 'Edit follow-up' : 'Create a follow-up'}
      className={`${CARD} p-4`}
      onSubmit={event => {
        event.preventDefault()
        void run(save)
      }}
    >
      <fieldset disabled={disabled} className="flex min-w-0 flex-col gap-4">
        <Field
          label="Summary"
          required
          maxLength={1000}
          autoFocus={editing !== null}
          value={summary}
          onChange={event => setSummary(event.target.value)}
        />
        <TextArea
          label="Action"
          required
          maxLength={1000}
          value={action}
          onChange={event => setAction(event.target.value)}
        />
        <ZonedDateTime label="Not before (optional)" timezone={timezone} value={notBefore} onChange={setNotBefore} />
        <ZonedDateTime label="Expires at" required timezone={timezone} value={expiresAt} onChange={setExpiresAt} />
        <FormButtons>
          {editing && (
            <Button look="plain" disabled={disabled} onClick={onReset}>
              Discard edit
            </Button>
          )}
          <Button type="submit" look="first" disabled={disabled || !summary.trim() || !action.trim()}>
            {editing ? 'Save edit' : 'Create'}
          </Button>
        </FormButtons>
      </fieldset>
    </form>
  )
}

/** To the minute, since the field would show every millisecond. */
const inAWeek = () => new Date(new Date(Date.now() + WEEK_MS).setUTCSeconds(0, 0)).toISOString()
