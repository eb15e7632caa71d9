// Walks a person through making a bot, and connects it to the companion.

import { type FormEvent, type ReactNode, useState } from 'react'
import type { ChannelAccess, ChannelField, ChannelId, ChannelSummary } from '../../bridge/records/channels.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Checkbox } from '../ui/forms/checkbox.tsx'
import { ChoiceList } from '../ui/forms/choice-list.tsx'
import { Field, Select } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { takeFocus } from '../ui/take-focus.ts'
import { TextLink } from '../ui/text-link.tsx'
import { useWork } from '../ui/use-work.ts'
import { MessageScopeNotice, POLICIES } from './access.tsx'
import { Group } from './card-parts.tsx'

const DEVELOPER_PORTAL = 'discord.com/developers/applications'
/**
 * Types that FieldInput has no control for. Left in, they would fall through to its text input and
 * be sent as a plain string. They are dropped before `complete` is worked out, so a field nobody
 * can see doesn't hold the button back.
 */
const NOT_OFFERED = ['key-value-map', 'string-array']

/**
 * Keyed by every ChannelId, so a new channel doesn't type-check until its steps are written here.
 */
const HOW_TO: Record<ChannelId, ReactNode> = {
  telegram: (
    <>
      <li>In Telegram, open a chat with @BotFather and send /newbot.</li>
      <li>Pick a name and a username for the bot.</li>
      <li>BotFather replies with a token. Paste it below.</li>
    </>
  ),
  discord: (
    <>
      <li>
        Go to <TextLink href={`https://${DEVELOPER_PORTAL}`}>{DEVELOPER_PORTAL}</TextLink> and create a New Application.
      </li>
      <li>Under Bot: Reset Token and copy it; turn on Message Content Intent.</li>
      <li>
        Under OAuth2 → URL Generator: tick bot, then Send Messages and Read Message History; open the link to add the
        bot to your server.
      </li>
    </>
  ),
}

/**
 * What the controls below hand back: a string from text, secret and select fields, a number from
 * number fields, a boolean from checkboxes.
 */
type Value = string | number | boolean

interface ConnectFormProps {
  channel: ChannelSummary
  agentId: string
  onConnected: () => void
}

/**
 * Holds the whole draft until it is submitted. `values` is keyed by field key and has no entry for
 * a field that hasn't been touched, which is how FieldInput knows that nothing has been chosen
 * yet. Name, access and the two Discord switches are kept apart from it, because setupChannel
 * takes them beside `config`, not inside it.
 */
export function ConnectForm({ channel, agentId, onConnected }: ConnectFormProps) {
  const bridge = useBridge()
  const [name, setName] = useState('')
  const [values, setValues] = useState<Record<string, Value>>({})
  const [access, setAccess] = useState<ChannelAccess>('just-me')
  const [ambient, setAmbient] = useState(true)
  const [mentions, setMentions] = useState(true)
  const { busy, error, run } = useWork()
  const fields = channel.fields.filter(({ scope, type }) => scope === 'account' && !NOT_OFFERED.includes(type))
  // An untouched field counts as empty, and so does one with only spaces: '  ' trims to '' and
  // keeps Connect disabled if the field is required. Optional fields don't matter here.
  const complete = fields.every(({ key, required }) => !required || String(values[key] ?? '').trim() !== '')
  const isDiscord = channel.id === 'discord'

  function submit(event: FormEvent) {
    event.preventDefault()
    // Repeats the button's conditions, so that submit doesn't depend on how the button behaves.
    // Without the check for `busy`, a second submit would send a second setup request while the
    // first is under way.
    if (!complete || busy) return
    // A field that was filled in and emptied again is left out, just like one never touched: { a:
    // 'x', b: '' } is sent as { a: 'x' }. The comparison is strict, so an unticked checkbox still
    // goes along as false.
    const config = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ''))
    // For other channels this is false, and spreading false adds no key, so their request has no
    // companionParticipation at all.
    const forDiscord = isDiscord && { companionParticipation: { version: 1, ambient, mentions } as const }
    // onConnected is chained inside the work, so it runs only once the setup has succeeded. After
    // a failure nothing here is reset, and the person can correct the draft and send it again.
    void run(() =>
      bridge.setupChannel({ channelId: channel.id, agentId, name, access, config, ...forDiscord }).then(onConnected),
    )
  }

  // noValidate turns off the browser's own checks and their pop-ups; `complete` alone decides
  // whether the form can go.
  return (
    <form aria-label={`Connect a ${channel.name} bot`} noValidate onSubmit={submit} className="flex flex-col gap-4">
      <ol className="flex list-decimal flex-col gap-1 pl-5 leading-normal marker:text-quiet">{HOW_TO[channel.id]}</ol>
      <Field
        ref={takeFocus}
        label={<Label text="Name" optional />}
        placeholder={`My ${channel.name} bot`}
        value={name}
        onChange={event => setName(event.target.value)}
      />
      {fields.map(field => (
        <FieldInput
          key={field.key}
          field={field}
          value={values[field.key]}
          onChange={value => setValues({ ...values, [field.key]: value })}
        />
      ))}
      <ChoiceList label="Who can DM it" options={POLICIES} value={access} onChange={setAccess} />
      {isDiscord && (
        <Group title="Other companion bots in shared rooms">
          <Checkbox label="Notice untagged messages" checked={ambient} onChange={setAmbient} />
          <Checkbox label="Notice explicit mentions" checked={mentions} onChange={setMentions} />
          <Note>
            Both start on. The companion may reply, react (subject to Discord permissions), or stay silent, and only in
            rooms you authorize. Safeguard: 12 bot inputs per room in two minutes, then an automatically expiring
            30-second pause.
          </Note>
        </Group>
      )}
      <MessageScopeNotice />
      <Failure>{error}</Failure>
      <Button look="first" type="submit" className="self-start" busy={busy} disabled={!complete}>
        Connect
      </Button>
    </form>
  )
}

const Label = ({ text, optional }: { text: string; optional: boolean }) => (
  <>
    {text}
    {optional && <span className="font-normal text-quiet"> (optional)</span>}
  </>
)

/**
 * Picks the control by the field's type; whatever is neither boolean nor select becomes a one-line
 * input. Only the first two are drawn from `value`. The input keeps its own text and just reports
 * it, so changing `values` from elsewhere wouldn't change what it shows.
 */
function FieldInput(props: { field: ChannelField; value: Value | undefined; onChange: (value: Value) => void }) {
  const { field, value, onChange } = props
  const { type, label, required, description, placeholder, options } = field
  if (type === 'boolean') return <Checkbox label={label} checked={value === true} onChange={onChange} />
  const described = { label: <Label text={label} optional={!required} />, hint: description }
  if (type === 'select') {
    return (
      <Select {...described} value={String(value ?? '')} onChange={event => onChange(event.target.value)}>
        {/* Without it the first option would look chosen, and couldn't be. */}
        {value === undefined && <option value="" hidden />}
        {options.map(option => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </Select>
    )
  }
  // A number field reports a number, not the text typed: '25' reaches the config as 25. An empty
  // placeholder is passed on as undefined.
  return (
    <Field
      {...described}
      code
      type={type === 'secret' ? 'password' : type === 'number' ? 'number' : 'text'}
      placeholder={placeholder || undefined}
      onChange={({ target }) => onChange(type === 'number' ? Number(target.value) : target.value)}
    />
  )
}
