// The permission mode under which a companion answers in each Discord server and channel.

import { useState } from 'react'
import { PLACE_MODES, type PlaceMode } from '../../bridge/records/channels.ts'
import type { DiscordPlaces as Places } from '../../bridge/requests/channels.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { counted } from '../ui/counted.ts'
import { Chevron, QuietToggle } from '../ui/disclosure.tsx'
import { Select } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Row, Rows } from './card-parts.tsx'

/**
 * Used both for the options and for the inherited mode in the first option, so the two can't drift
 * apart.
 */
const NAMES: Record<PlaceMode, string> = { standard: 'Ask first', acceptEdits: 'Accept edits', unrestricted: 'YOLO' }

/**
 * Nothing is fetched until the section is first opened. From then on `places` is what the selects
 * show, and each change is saved and then read back instead of being patched in here, so a choice
 * appears only once it has come back from the bridge.
 */
export function DiscordPlaces({
  accountId,
  agentId,
  disabled,
}: {
  accountId: string
  agentId: string
  disabled: boolean
}) {
  const bridge = useBridge()
  const [open, setOpen] = useState(false)
  // Undefined until the first successful load, which differs from a loaded list with no servers:
  // the first shows “Checking…”, the second says that the bot isn't in any server.
  const [places, setPlaces] = useState<Places>()
  const [error, setError] = useState<string | null>(null)
  const [saving, setSaving] = useState(false)
  // A single id, so opening one server closes the one that was open.
  const [openServer, setOpenServer] = useState<string | null>(null)
  const fail = (failure: unknown) => setError(requestFailure(failure))

  // Doesn't catch anything itself; both callers end in `fail`. If the request fails, the earlier
  // places stay on screen, and an earlier error goes away only when a load succeeds.
  async function load() {
    setPlaces(await bridge.listDiscordPlaces(accountId, agentId))
    setError(null)
  }
  function toggle(isOpen: boolean) {
    setOpen(isOpen)
    // Reopening uses the places already loaded. After a failed first load there are none, so
    // closing and opening the section tries again.
    if (isOpen && !places) load().catch(fail)
  }
  // Gives a ModeSelect its `disabled` and `onChoose`. `saving` is shared by the whole section, so
  // one save locks the selects of all servers and channels until it is over.
  const choiceFor = (kind: 'server' | 'channel', id: string) => ({
    disabled: disabled || saving,
    async onChoose(mode: PlaceMode | null) {
      setSaving(true)
      // Catches a failed save as well as a failed reload, so the next line is reached either way
      // and the selects are unlocked again. A mode of null takes the place's own mode away.
      await bridge.setDiscordPlaceMode(accountId, kind, id, mode, agentId).then(load).catch(fail)
      setSaving(false)
    },
  })

  // A mode is inherited from the bot to the server and from there to the channel. With the bot on
  // acceptEdits and no mode on the server, a channel without its own offers “Same as server ·
  // Accept edits”; set the server to standard and it offers “Same as server · Ask first”.
  function serverBlock({ id, name, mode, channels }: Places['servers'][number], botMode: PlaceMode) {
    const isOpen = openServer === id
    // Counted so that a closed server still tells that some of its channels differ.
    const withOwnMode = channels.filter(channel => channel.mode !== null).length
    const toggle = (
      <QuietToggle open={isOpen} onToggle={next => setOpenServer(next ? id : null)}>
        <Chevron open={isOpen} />
        <span className="truncate text-ink">{name}</span>
        {withOwnMode > 0 && <span className="shrink-0">· {counted(withOwnMode, 'channel')} set</span>}
      </QuietToggle>
    )
    return (
      <Rows key={id}>
        <Row text={toggle}>
          <ModeSelect place={name} mode={mode} from="bot" inherited={botMode} {...choiceFor('server', id)} />
        </Row>
        {isOpen &&
          channels.map(channel => (
            <Row key={channel.id} text={<span className="block pl-9 text-sm">#{channel.name}</span>}>
              <ModeSelect
                place={`#${channel.name}`}
                mode={channel.mode}
                from="server"
                inherited={mode ?? botMode}
                {...choiceFor('channel', channel.id)}
              />
            </Row>
          ))}
      </Rows>
    )
  }

  return (
    <div className="flex flex-col items-start gap-1.5">
      <QuietToggle open={open} onToggle={toggle}>
        <Chevron open={open} />
        Permissions per server
      </QuietToggle>
      {open && (
        <div className="flex w-full flex-col gap-1.5 pl-5">
          <Failure>{error}</Failure>
          {!places && !error && <Note>Checking…</Note>}
          {places?.servers.length === 0 && <Note>This bot isn't in any server yet.</Note>}
          {places?.servers.map(server => serverBlock(server, places.botMode))}
          {places && places.servers.length > 0 && (
            <Note>
              The bot answers in a server once you, or somebody you approved, have spoken to it there. A mode that you
              set here counts for everybody who writes there. Without one, only you and the people you approved get the
              bot's mode; all others get “Ask first”.
            </Note>
          )}
        </div>
      )}
    </div>
  )
}

interface ModeSelectProps {
  place: string
  /**
   * Null when the place has no mode of its own and follows the wider one.
   */
  mode: PlaceMode | null
  /** The wider place, and its mode. */
  from: 'bot' | 'server'
  inherited: PlaceMode
  disabled: boolean
  onChoose: (mode: PlaceMode | null) => void
}

/**
 * A select can only hold strings, so '' stands for null in both directions. The cast holds because
 * the other options come from PLACE_MODES.
 */
const ModeSelect = ({ place, mode, from, inherited, disabled, onChoose }: ModeSelectProps) => (
  <Select
    label={`Permissions in ${place}`}
    quietLabel
    className="w-60 text-sm [&_select]:h-7 [&_svg]:top-1.5"
    disabled={disabled}
    value={mode ?? ''}
    onChange={event => onChoose((event.target.value || null) as PlaceMode | null)}
  >
    <option value="">
      Same as {from} · {NAMES[inherited]}
    </option>
    {PLACE_MODES.map(id => (
      <option key={id} value={id}>
        {NAMES[id]}
      </option>
    ))}
  </Select>
)
