/*
 * Shows one chat's follow-up settings and saves them, holding back a save that needs consent until
 * the disclosure is ticked. No setting is held here: each control calls `change`, which lays its
 * part over the whole policy and gives that to `followups`, and the result comes back as `policy`
 * in the next render. Saving runs through `followups.run`, which takes one operation at a time and
 * reads the follow-ups again after a success. Catching up needs memory to be on in the saved
 * settings and no unsaved change in the form.
 */
import { useId } from 'react'
import { localZone } from '../../bridge/calendar-time.ts'
import type { FollowupPolicy } from '../../bridge/records/followups.ts'
import { TimezoneSelect } from '../presence/planning/zone-fields.tsx'
import { resolveModel } from '../store/model-choice.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Checkbox } from '../ui/forms/checkbox.tsx'
import { Field, TextArea } from '../ui/forms/field.tsx'
import { FormButtons } from '../ui/forms/form-sheet.tsx'
import { ModelPicker } from '../ui/forms/model-picker.tsx'
import { CARD } from '../ui/layout/card.tsx'
import { checkLimitOf, enabledFollowupPolicy, followupConsentKey, needsFollowupConsent } from './consent.ts'
import type { Followups } from './use-followups.ts'

/**
 * Each sentence also serves as its list item's React key, so no two may read the same.
 */
const WHAT_IT_MEANS = [
  'Each message you send is checked for appointments, plans, waiting and loose ends. The message text and a short list of what is already being kept in mind are sent to the model you pick below.',
  "Each check runs as a separate conversation in your Letta account with no companion attached: it does not see your companion's persona, memory or tools, and nothing it says is added to this chat. Tallowmere archives that conversation afterwards. Archiving can fail, and archived conversations remain in your account — they are not deleted.",
  'These checks use your own model access and can cost credits. The daily cap below limits how many checks run, not how much they cost.',
  'On an ordinary turn your companion is shown a short note with up to three of these items, including brief summaries. The note lives for that one turn, says when it was taken, and is never prepared for a conversation that Telegram, Discord or another person can read.',
  'Items disappear on their own once they are finished or out of date. A small fingerprint is kept briefly so the same message is not noticed twice.',
]

interface FieldsProps {
  policy: FollowupPolicy
  change(changes: Partial<FollowupPolicy>): void
  disabled: boolean
}

export function SettingsForm({ followups, onCatchUp }: { followups: Followups; onCatchUp: () => void }) {
  const bridge = useBridge()
  const title = useId()
  const { agentId, chatId, view, policy, setPolicy, busy, run } = followups
  const saved = view?.policy ?? null
  // This one string serves two comparisons: with the key that was acknowledged, and with the key
  // of the saved policy.
  const key = followupConsentKey(policy)
  const needsConsent = needsFollowupConsent(saved, policy)
  // The tick belongs to a key, not to the form. When a change alters the key, the box reads as
  // unticked; changing back to the acknowledged settings brings the tick back, unless another was
  // set in between.
  const isAcknowledged = followups.acknowledgedFor === key
  const lacksConsent = needsConsent && !isAcknowledged
  // A chat with no saved policy counts as unsaved, even while the form still shows the defaults.
  const isUnsaved = !saved || followupConsentKey(saved) !== key
  const disabled = busy || !view
  // Always passes on a complete policy, built from the one of this render. Two calls in the same
  // render would both start from that one, and the second would drop the first's change, so
  // related fields go into one call.
  const change: FieldsProps['change'] = changes => setPolicy({ ...policy, ...changes })

  // Switching off clears `proactive` in the same step, so timed follow-ups don't stay on without
  // the memory they depend on; the other settings stay in the form. Switching on builds the policy
  // from the form, the saved settings and this computer's timezone. Neither is stored before the
  // form is saved.
  function switchMemory(on: boolean) {
    const computerZone = localZone()
    change(on ? enabledFollowupPolicy(policy, saved, computerZone) : { enabled: false, proactive: false })
    // The form stays in sight, also where it was open only because memory was off.
    followups.setManaging(true)
  }

  async function save() {
    // The save button is disabled in this case too. The check here ties the rule to the save
    // itself, so it doesn't rest on the state of a button.
    if (lacksConsent) {
      throw new Error('Review and acknowledge the privacy and model-use disclosure before enabling these settings.')
    }
    // A handle of nothing but spaces becomes `null` and so counts as no model in the check below.
    const semanticModel = policy.semanticModel?.trim() || null
    // A model is required only while memory is on. Settings that switch it off can be saved
    // without one.
    if (policy.enabled && !semanticModel) {
      throw new Error('Choose the model that should do the noticing, or switch short-term memory off.')
    }
    // Tidied here and not on each key, because the text area needs its blank lines and spaces
    // while someone is typing. The lines " work ", "" and "health" are stored as "work" and
    // "health".
    const topicExclusions = policy.topicExclusions.map(topic => topic.trim()).filter(Boolean)
    // `policySaved` drops the edits and the acknowledgement, so it must wait for the bridge. If
    // the call fails, both are still there for another try.
    await bridge.saveFollowupPolicy(agentId, chatId, { ...policy, semanticModel, topicExclusions })
    followups.policySaved()
  }

  return (
    <form
      aria-labelledby={title}
      className={`${CARD} p-4`}
      onSubmit={event => {
        event.preventDefault()
        void run(save)
      }}
    >
      <fieldset disabled={disabled} className="flex min-w-0 flex-col gap-4">
        <h4 id={title} className="font-semibold">
          Conversational short-term memory (off until you turn it on)
        </h4>
        <div className="text-quiet text-sm">
          <p>Turning this on means, for this private conversation only:</p>
          <ul className="mt-1.5 flex list-disc flex-col gap-1.5 pl-5">
            {WHAT_IT_MEANS.map(point => (
              <li key={point}>{point}</li>
            ))}
          </ul>
        </div>
        <Checkbox
          label="Enable conversational short-term memory"
          checked={policy.enabled}
          disabled={disabled}
          onChange={switchMemory}
        />
        <NoticingFields policy={policy} change={change} disabled={disabled} />
        <TimedFields policy={policy} change={change} disabled={disabled} />
        {needsConsent && (
          <Checkbox
            label="I understand that noticing sends message text and kept summaries to the selected model, can use credits, and creates check conversations that are archived, not deleted. If I enable timed follow-ups, they can send messages in this chat using my companion's model."
            checked={isAcknowledged}
            disabled={disabled}
            onChange={checked => followups.acknowledge(checked ? key : null)}
          />
        )}
        <FormButtons>
          <Button disabled={disabled || !saved?.enabled || isUnsaved} onClick={onCatchUp}>
            Catch up on recent messages
          </Button>
          <Button type="submit" look="first" disabled={disabled || lacksConsent}>
            Save settings
          </Button>
        </FormButtons>
        {isUnsaved && <p className="text-quiet text-sm">Save your changes before catching up on recent messages.</p>}
      </fieldset>
    </form>
  )
}

/**
 * The topics are kept as an array and joined to one text for the field. Empty text is mapped to an
 * empty array by hand, because splitting it would give one empty topic. A line break at the end
 * does give an empty last entry, which keeps the new line in the field until `save` drops it.
 */
const NoticingFields = ({ policy, change, disabled }: FieldsProps) => (
  <>
    <NoticingModel policy={policy} change={change} disabled={disabled} />
    <Limit
      label="Most checks per day (1–200)"
      max={200}
      value={checkLimitOf(policy)}
      onChange={dailyClassifierLimit => change({ dailyClassifierLimit })}
    />
    <div className="flex flex-col gap-1.5">
      <TimezoneSelect value={policy.timezone} onChange={timezone => change({ timezone })} />
      <p className="text-quiet text-sm">
        Your timezone is how “tomorrow at nine” is read, against the clock at the moment you sent the message.
      </p>
    </div>
    <TextArea
      label="Excluded topics (one per line)"
      value={policy.topicExclusions.join('\n')}
      onChange={({ target }) => change({ topicExclusions: target.value === '' ? [] : target.value.split('\n') })}
    />
  </>
)

function NoticingModel({ policy, change, disabled }: FieldsProps) {
  const models = useAppStore(state => state.models)
  const chosen = policy.semanticModel ?? null
  // With no models to choose from, the handle can be typed in by hand. An emptied field is stored
  // as `null`, the same as nothing chosen.
  if (models.length === 0) {
    return (
      <Field
        label="Model for noticing"
        code
        placeholder="openai/gpt-4.1-mini"
        value={chosen ?? ''}
        onChange={event => change({ semanticModel: event.target.value || null })}
      />
    )
  }
  // Undefined when the list doesn't hold the chosen model. The stored value is then shown with a
  // note and kept, not replaced by another model. A new choice is stored as the handle it resolves
  // to, or as it came if it resolves to none.
  const found = resolveModel(chosen, models)?.model
  return (
    <div className="flex flex-col gap-1.5">
      <span className="font-medium">Model for noticing</span>
      <ModelPicker
        label="Model for noticing"
        placement="bottom"
        placeholder="Choose a model…"
        models={models}
        value={chosen}
        disabled={disabled}
        onChange={value => change({ semanticModel: resolveModel(value, models)?.model.handle ?? value })}
      />
      {chosen && (
        <p className="wrap-anywhere text-quiet text-sm">
          {found
            ? [found.source?.label, found.handle].filter(Boolean).join(' · ')
            : `Not in this connection's list: ${chosen}`}
        </p>
      )}
    </div>
  )
}

/**
 * The checkbox can be ticked only while memory is on. The quiet hours and the daily limit don't
 * depend on it, so they can be set beforehand.
 */
function TimedFields({ policy, change, disabled }: FieldsProps) {
  // One builder for both ends of the quiet hours. `key` picks the policy field that is read and
  // written, and its type allows just these two.
  const clock = (label: string, key: 'quietStart' | 'quietEnd') => (
    <Field
      label={label}
      type="time"
      required
      className="w-40"
      value={policy[key]}
      onChange={event => change({ [key]: event.target.value })}
    />
  )
  return (
    <fieldset className="flex min-w-0 flex-col gap-3 rounded-box border border-line px-4 pt-2 pb-4">
      <legend className="px-1 font-medium">Timed follow-ups (separate, off by default)</legend>
      <Checkbox
        label="Let my companion bring something up on its own, in this app's private chat"
        checked={policy.proactive}
        disabled={disabled || !policy.enabled}
        onChange={proactive => change({ proactive })}
      />
      <p className="text-quiet text-sm">
        This runs your companion's model and may use credits. It appears only here, never in Telegram or Discord, with
        new dispatches only while Tallowmere is running on this computer (including in the tray). Quitting does not
        cancel work already accepted by the runtime. If replies are set to run on another computer, timed follow-ups
        stay paused.
      </p>
      <div className="flex flex-wrap gap-4">
        {clock('Quiet hours start', 'quietStart')}
        {clock('Quiet hours end', 'quietEnd')}
      </div>
      <Limit
        label="Most follow-ups per day (1–5)"
        max={5}
        value={policy.dailyLimit}
        onChange={dailyLimit => change({ dailyLimit })}
      />
    </fieldset>
  )
}

interface LimitProps {
  label: string
  max: number
  /** Not a number while the field is empty. */
  value: number
  /**
   * Gets `NaN` once the field is emptied, and also numbers outside the range while typing.
   */
  onChange: (value: number) => void
}

/**
 * `NaN` is shown as an empty field, which lets someone clear "20" and type "35" without a number
 * jumping in between. `required`, `min` and `max` don't alter what is typed: 300 in a field with a
 * maximum of 200 still reaches `onChange`, and the bounds are left to the browser's check on
 * submit.
 */
const Limit = ({ label, max, value, onChange }: LimitProps) => (
  <Field
    label={label}
    type="number"
    required
    min={1}
    max={max}
    className="w-64 max-w-full"
    value={Number.isFinite(value) ? value : ''}
    onChange={event => onChange(event.target.valueAsNumber)}
  />
)
