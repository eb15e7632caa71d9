/*
 * Draws one follow-up with its origin, its state and the actions that are still open to it. Each
 * action sends the item's id and revision over the bridge inside the panel's shared run, and tells
 * the panel through callbacks once it has succeeded. Editing happens in a form outside the card,
 * so the callbacks are what keeps that form in step with the item.
 */
import { Fragment, useId, useState } from 'react'
import { type Followup, type FollowupAction, type FollowupOrigin, isClosed } from '../../bridge/records/followups.ts'
import { isExplicitInstant, tomorrowMorning } from '../presence/planning/wall-time.ts'
import { ZonedDateTime } from '../presence/planning/zone-fields.tsx'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Disclosure } from '../ui/disclosure.tsx'
import { Card } from '../ui/layout/card.tsx'
import { explicitInstant } from './explicit-instant.ts'
import { showInView } from './show-in-view.ts'
import type { Followups } from './use-followups.ts'

/**
 * Being a Record over the origin type, this fails to compile when an origin has no label.
 */
const originLabels: Record<FollowupOrigin, string> = {
  classifier_proposed: 'Noticed in what you wrote — not an intention your companion formed',
  agent_created: 'Created by your companion',
  user_created: 'Created by you',
  policy_activated: 'Noticed in what you wrote and kept, because you turned noticing on',
}

export function originLine({ origin, adoptedBy }: Pick<Followup, 'origin' | 'adoptedBy'>): string {
  // Without an adopter the label stands alone. Another adopter is named after it, so 'user' gives
  // "Activated by user".
  if (adoptedBy !== 'agent') return originLabels[origin] + (adoptedBy ? ` · Activated by ${adoptedBy}` : '')
  // The full label says that this is not an intention the companion formed, which would read as a
  // contradiction beside "Adopted by your companion". The shorter wording avoids that.
  const from = origin === 'classifier_proposed' ? 'Originally noticed in what you wrote' : originLabels[origin]
  return `${from} · Adopted by your companion`
}

interface ItemCardProps {
  item: Followup
  followups: Followups
  /** Its "Remind later" box is open. */
  reminding: boolean
  onRemind: (open: boolean) => void
  onEdit: () => void
  onChanged: () => void
  /**
   * Receives the item as the bridge returned it, with its new revision, which an open form needs
   * for its next save.
   */
  onPostponed: (now: Followup) => void
}

export function ItemCard({ item, followups, reminding, onRemind, onEdit, onChanged, onPostponed }: ItemCardProps) {
  const bridge = useBridge()
  const heading = useId()
  const { agentId, chatId, policy, busy, run } = followups
  // The revision that was on the screen goes along, so the request names the state that the person
  // decided on.
  const send = (action: FollowupAction, notBefore?: string) =>
    bridge.changeFollowup(agentId, chatId, item.id, item.revision, action, notBefore)
  // For adopting, resolving and cancelling. The box and the edit form close after the answer, so a
  // refused change leaves both open.
  const change = (action: FollowupAction) =>
    run(async () => {
      await send(action)
      onRemind(false)
      onChanged()
    })
  // Takes a function instead of a finished time, so that it is worked out inside run.
  // explicitInstant throws for an ambiguous value, and the error then takes the same way as one
  // from the bridge. Unlike the other changes this one keeps the edit form open and renews it.
  const postpone = (until: () => string) =>
    run(async () => {
      onPostponed(await send('defer', until()))
      onRemind(false)
    })

  return (
    <Card as="article" data-part aria-labelledby={heading}>
      <div className="wrap-anywhere">
        <h4 id={heading} className="font-medium">
          {item.summary}
        </h4>
        <p className="whitespace-pre-wrap">{item.action}</p>
      </div>
      <div className="text-quiet text-sm">
        <p>{originLine(item)}</p>
        <p>
          {item.lifecycle} · Dispatch: {item.dispatch}
        </p>
      </div>
      <Disclosure summary="Inspect provenance and timing">{() => <Provenance item={item} />}</Disclosure>
      {!isClosed(item) && (
        <div className="flex flex-wrap gap-2">
          {item.lifecycle === 'candidate' && (
            <Button small look="first" disabled={busy} onClick={() => change('adopt')}>
              Activate
            </Button>
          )}
          <Button small disabled={busy} onClick={onEdit}>
            Edit
          </Button>
          <Button small disabled={busy} aria-expanded={reminding} onClick={() => onRemind(!reminding)}>
            Remind later
          </Button>
          <Button small disabled={busy} onClick={() => change('resolve')}>
            Resolve
          </Button>
          <Button small look="plain" disabled={busy} onClick={() => change('cancel')}>
            Dismiss
          </Button>
        </div>
      )}
      {reminding && (
        <RemindBox
          summary={item.summary}
          timezone={policy.timezone}
          busy={busy}
          onTomorrow={() => postpone(() => tomorrowMorning(policy.timezone))}
          onChosen={until => postpone(() => explicitInstant(until))}
        />
      )}
    </Card>
  )
}

function Provenance({ item }: { item: Followup }) {
  // The keys are the terms on display, and their order here is the order on the screen. Times that
  // may be missing read "None" instead of leaving a gap.
  const facts = {
    ID: item.id,
    Revision: item.revision,
    'Source message': item.sourceMessageId,
    'Source time': item.sourceAt,
    'Event time': item.eventAt ?? 'None',
    'Not before': item.notBefore ?? 'None',
    Expires: item.expiresAt,
    Timezone: item.timezone,
  }
  return (
    <dl className="mt-1 grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-sm">
      {Object.entries(facts).map(([name, value]) => (
        <Fragment key={name}>
          <dt className="text-quiet">{name}</dt>
          <dd className="wrap-anywhere">{value}</dd>
        </Fragment>
      ))}
    </dl>
  )
}

interface RemindBoxProps {
  summary: string
  timezone: string
  busy: boolean
  onTomorrow: () => void
  onChosen: (until: string) => void
}

function RemindBox({ summary, timezone, busy, onTomorrow, onChosen }: RemindBoxProps) {
  // Begins empty each time, because the box is mounted only while it is open. The save button
  // stays disabled until the value names one exact moment.
  const [until, setUntil] = useState('')
  return (
    <fieldset
      ref={showInView}
      disabled={busy}
      className="flex min-w-0 flex-col items-start gap-3 rounded-box border border-line px-4 pt-2 pb-4"
    >
      <legend className="wrap-anywhere px-1 font-medium">Remind later: {summary}</legend>
      <Button disabled={busy} onClick={onTomorrow}>
        Tomorrow · 09:00 ({timezone})
      </Button>
      <ZonedDateTime label="Choose date and time" timezone={timezone} value={until} onChange={setUntil} />
      <Button disabled={busy || !isExplicitInstant(until)} onClick={() => onChosen(until)}>
        Save reminder time
      </Button>
    </fieldset>
  )
}
