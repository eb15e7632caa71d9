/*
 * Draws the form for a new schedule or heartbeat and turns its draft into one `addSchedule`
 * request. The draft belongs to the kept form that the parent passes in: fields write through
 * `form.change`, and the new draft comes back as a prop. `timingError` from the timing module
 * decides whether Save is allowed, and `timingFields` makes the pattern once it is pressed. The
 * prompt is put together only on saving, so the draft holds the person's own words. `onSaved` runs
 * after the bridge has accepted the schedule.
 */
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Field, Select, TextArea } from '../../ui/forms/field.tsx'
import { FormButtons, FormSheet } from '../../ui/forms/form-sheet.tsx'
import { Note } from '../../ui/layout/prose.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import type { KeptForm } from '../../ui/use-kept-form.ts'
import { useWork } from '../../ui/use-work.ts'
import { LaterActions } from '../planning/later-actions.tsx'
import type { OwnBots } from './own-bots.ts'
import { channelDisplayName, HEARTBEAT_NAME, heartbeatPrompt, withDelivery } from './schedule-prompt.ts'
import { firstWhen, timingError, timingFields, type When } from './schedule-when.ts'
import { WhenFields } from './when-fields.tsx'

interface ScheduleFormProps {
  agentId: string
  /** Where it will be kept. */
  place: string
  /** The runtime reads its times on a server's clock. */
  remote: boolean
  /**
   * The values are lists of bots. The form flattens them into one choice, and leaves that choice
   * out when there are none.
   */
  ownBots: OwnBots
  form: KeptForm<ScheduleDraft>
  /**
   * Passed beside `form` because `form.draft` can be null. The parent draws this component only
   * while there is a draft, so no field here has to deal with its absence.
   */
  draft: ScheduleDraft
  /**
   * Not called when the save is rejected.
   */
  onSaved: () => void
}

/**
 * Everything the person can enter, as raw text and choices. Trimming, the heartbeat wording and
 * the delivery trailer are applied in `save`, so a failed attempt leaves these values as they were
 * typed.
 */
export interface ScheduleDraft {
  /**
   * Fixed when the form is opened: no field here changes it.
   */
  heartbeat: boolean
  name: string
  /**
   * May stay blank for a heartbeat, whose prompt has standing text of its own. A plain schedule
   * needs more than spaces.
   */
  message: string
  when: When
  /** Empty for the main chat. */
  chatId: string
  /** Empty for none. */
  botId: string
}

/**
 * A heartbeat comes complete: it has a name, needs no message and starts with valid hours, so it
 * can be saved at once. A plain schedule starts without name and message, which keeps Save
 * disabled.
 */
export const newSchedule = (heartbeat: boolean): ScheduleDraft => ({
  heartbeat,
  name: heartbeat ? HEARTBEAT_NAME : '',
  message: '',
  when: firstWhen(heartbeat),
  chatId: '',
  botId: '',
})

export function ScheduleForm({ agentId, place, remote, ownBots, form, draft, onSaved }: ScheduleFormProps) {
  const bridge = useBridge()
  const chats = useAppStore(state => state.conversations)
  const { heartbeat, name, message, when, chatId, botId } = draft
  const bots = [...ownBots.values()].flat()
  // `busy` covers work started by this mounted form. `form.saving` is checked beside it because a
  // save can still be under way after the person has left the screen and come back.
  const { busy, error, run } = useWork({ toldLater: true })
  const heading = `${heartbeat ? 'Add a heartbeat' : 'New schedule'} · ${place}`
  // Worked out on each render, and used both to disable Save and to guard the submit handler, so a
  // submit that doesn't come from the button is held to the same rule.
  const complete = name.trim() !== '' && (heartbeat || message.trim() !== '') && timingError(when) === null

  async function save() {
    // The moment may have gone by while the form stood open; drawing it again says so.
    if (timingError(when)) return
    // An empty `botId`, or one whose bot is no longer in the list, finds nothing, and the prompt
    // is then written for the chat alone.
    const bot = bots.find(({ accountId }) => accountId === botId)
    // The main chat is an empty string in the select but null in the request. `withDelivery` goes
    // around the finished prompt, so that the trailer comes after any extra heartbeat
    // instructions.
    const input = {
      agentId,
      conversationId: chatId || null,
      name: name.trim(),
      description: heartbeat ? 'Heartbeat check-in' : '',
      prompt: withDelivery(
        heartbeat ? heartbeatPrompt(message) : message,
        bot ? { kind: 'channel', channelId: bot.channelId, name: bot.name } : { kind: 'chat' },
      ),
      ...timingFields(when),
    }
    // A rejection leaves `save` here, so `onSaved` is skipped and the message reaches `Failure`
    // through `run`.
    await form.save(() => bridge.addSchedule(input))
    onSaved()
  }

  return (
    <FormSheet noValidate label={heading} onSubmit={() => complete && !busy && !form.saving && void run(save)}>
      <div className="flex flex-col gap-2">
        <h2 className="font-semibold text-lg">{heading}</h2>
        <LaterActions current="schedules" />
      </div>
      <Note>
        Saving authorizes a model turn at these times using the instructions and destination below. This schedule is
        stored on {place.toLowerCase()}. Your companion's model may use credits.
      </Note>
      {heartbeat && (
        <p className="leading-normal">
          At the times you choose, your agent gets a quiet nudge to check in: look at its memory and recent chats, and
          reach out if there's something worth saying (in the chat, or on Telegram or Discord). Otherwise it stays
          quiet.
        </p>
      )}
      <Field
        ref={takeFocus}
        label="Name"
        placeholder="Morning check-in"
        maxLength={200}
        value={name}
        onChange={event => form.change({ name: event.target.value })}
      />
      <TextArea
        label={heartbeat ? 'Extra instructions (optional)' : 'Message to the agent'}
        placeholder={
          heartbeat
            ? "For example: remind me to drink water; don't message me after 10pm."
            : 'Good morning! Look at my calendar notes and plan the day with me.'
        }
        rows={3}
        value={message}
        onChange={event => form.change({ message: event.target.value })}
      />
      <WhenFields when={when} onChange={when => form.change({ when })} remote={remote} />
      <Select
        label="In which chat"
        className="w-80 max-w-full"
        value={chatId}
        onChange={event => form.change({ chatId: event.target.value })}
      >
        <option value="">Main chat</option>
        {chats
          .filter(({ main }) => !main)
          .map(({ id, title }) => (
            <option key={id} value={id}>
              {title || 'Untitled chat'}
            </option>
          ))}
      </Select>
      {bots.length > 0 && (
        <Select
          label="Send the result to"
          hint="So a morning check-in can reach your phone, not just this window."
          className="[&>div]:w-80 [&>div]:max-w-full"
          value={botId}
          onChange={event => form.change({ botId: event.target.value })}
        >
          <option value="">This chat only</option>
          {bots.map(({ accountId, channelId, name }) => (
            <option key={accountId} value={accountId}>
              {channelDisplayName(channelId)} · {name}
            </option>
          ))}
        </Select>
      )}
      <Failure>{error}</Failure>
      <FormButtons>
        <Button look="plain" onClick={form.close}>
          Cancel
        </Button>
        <Button look="first" type="submit" busy={busy || form.saving} disabled={!complete}>
          Save
        </Button>
      </FormButtons>
    </FormSheet>
  )
}
