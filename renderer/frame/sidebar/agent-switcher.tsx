/*
 * Draws a button with the selected companion and its model, and behind it a popover that lists the
 * companions, favourites first. `AgentSwitcher` holds whether the popover is open and asks for a
 * fresh list at each opening; `Companions` narrows and orders that list, and closes the popover
 * before it carries out what was chosen. The choice goes to the store, and comes back from there
 * to the button and the check mark.
 */
import { useState } from 'react'
import type { AgentSummary } from '../../../bridge/records/agents.ts'
import { comparable } from '../../../ground/search-words.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { modelLabel, selectModel } from '../../store/model-choice.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { CheckIcon, SwitchIcon } from '../../ui/icons.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { Avatar } from '../../ui/pictures/avatar.tsx'
import { moveByArrows } from './row-keys.ts'
import { StarButton } from './star-button.tsx'

/** From so many companions on, they can be searched. */
const SEARCH_FROM = 7

/**
 * Makes a selector for one companion's picture. It gives null without an id, before the looks are
 * there, and for a companion whose avatar is missing or empty.
 */
const pictureOf =
  (id: string | undefined) =>
  ({ looks }: AppState) =>
    (id && looks?.agents[id]?.avatar) || null

/** Shows whose chats these are, and leads to the other companions. */
export function AgentSwitcher() {
  const agent = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId))
  // The model for the current composer, which may differ from the companion's own that its row in
  // the list shows.
  const model = useAppStore(state => modelLabel(selectModel(state, composerKey(state)), state.models))
  const picture = useAppStore(pictureOf(agent?.id))
  const loaded = useAppStore(state => state.agentsLoaded)
  // True while the first list is still to come. A connection in error ends the waiting, so that
  // the button says "Not connected" and doesn't stay blank.
  const starting = useAppStore(({ connection }) => !loaded && connection?.status !== 'error')
  const relist = useAppStore(state => state.relistAgents)
  const [open, setOpen] = useState(false)
  return (
    <Popover
      label="Companions"
      list
      open={open}
      onOpenChange={isOpen => {
        setOpen(isOpen)
        // Only opening asks for the list anew. Nothing waits for it: until it arrives, the popover
        // shows the companions the store has.
        if (isOpen) void relist()
      }}
      className="flex w-64 flex-col"
      button={
        <button
          type="button"
          className="flex min-w-0 flex-1 items-center gap-2.5 rounded-box p-2 text-left transition-colors hover:bg-hover data-[popup-open]:bg-hover"
        >
          {agent && <Avatar name={agent.name} src={picture} px={32} />}
          {/* Who is here shows soon: until then the place stays free. */}
          <span className={`min-w-0 flex-1 ${agent || !starting ? '' : 'opacity-0'}`}>
            <span className="block truncate font-semibold">
              {agent?.name ?? (loaded ? 'No companion' : 'Companions')}
            </span>
            <span className="block truncate text-quiet text-xs">
              {agent ? model : loaded ? 'Create a companion to begin' : 'Not connected'}
            </span>
          </span>
          <SwitchIcon className="text-quiet" />
        </button>
      }
    >
      <Companions onClose={() => setOpen(false)} />
    </Popover>
  )
}

function Companions({ onClose }: { onClose: () => void }) {
  const agents = useAppStore(state => state.agents)
  const agentId = useAppStore(state => state.agentId)
  const favouriteIds = useAppStore(({ settings }) => settings?.favouriteAgents)
  const selectAgent = useAppStore(state => state.selectAgent)
  const setNewAgentOpen = useAppStore(state => state.setNewAgentOpen)
  const setAgentSettingsOpen = useAppStore(state => state.setAgentSettingsOpen)
  const [query, setQuery] = useState('')

  const terms = comparable(query).split(/\s+/)
  // Each word must stand somewhere in the name, in whatever order. A query without words leaves
  // just empty terms, which every name contains, so all companions stay.
  const matching = agents.filter(({ name }) => terms.every(term => comparable(name).includes(term)))
  // Goes by the order of the favourite ids, not of the companions: with favourites c, a and
  // companions a, b, c the list reads c, a, then b. An id that no matching companion has adds
  // nothing.
  const favourites = (favouriteIds ?? []).flatMap(id => matching.find(agent => agent.id === id) ?? [])
  // Both lists hold the same objects out of `matching`, so comparing by identity is enough; copies
  // made on the way would list a favourite twice.
  const others = matching.filter(agent => !favourites.includes(agent))
  // Wraps what a row does, so that the popover is told to close before, for instance, a dialog is
  // opened.
  const then = (action: () => void) => () => {
    onClose()
    action()
  }
  // Choosing the companion that is already selected only closes the popover.
  const row = (agent: AgentSummary) => (
    <CompanionRow
      key={agent.id}
      agent={agent}
      current={agent.id === agentId}
      onChoose={then(() => agent.id !== agentId && void selectAgent(agent.id))}
    />
  )

  return (
    <>
      {agents.length >= SEARCH_FROM && (
        <input
          aria-label="Search companions"
          placeholder="Search companions"
          value={query}
          onChange={event => setQuery(event.target.value)}
          className="mb-1 h-8 shrink-0 rounded-control border border-line-strong bg-transparent px-2.5 text-sm placeholder:text-hint focus:border-accent focus:outline-none"
        />
      )}
      <fieldset aria-label="Companions" className="flex min-h-0 min-w-0 flex-col" onKeyDown={moveByArrows}>
        <div className="max-h-80 min-h-0 overflow-y-auto">
          {favourites.length > 0 && <p className="px-2 pt-1.5 pb-1 font-medium text-hint text-xs">Favourites</p>}
          {/* One list, so that a companion that changes its place keeps the keyboard. */}
          {[
            ...favourites.map(row),
            favourites.length > 0 && others.length > 0 && <hr key="line" className="my-1 border-line" />,
            ...others.map(row),
          ]}
          {query.trim() && matching.length === 0 && (
            <p role="status" className="px-2 py-1.5 text-quiet">
              No companions match.
            </p>
          )}
        </div>
        {agents.length > 0 && <hr className="my-1 border-line" />}
        {agents.some(({ id }) => id === agentId) && (
          <Entry onClick={then(() => setAgentSettingsOpen(true))}>Agent settings...</Entry>
        )}
        <Entry onClick={then(() => setNewAgentOpen(true))}>New companion...</Entry>
      </fieldset>
    </>
  )
}

/**
 * An action below the companions. It has the same `data-row` mark as their buttons and stands in
 * the same fieldset, whose key handler gets its key presses too.
 */
const Entry = ({ onClick, children }: { onClick: () => void; children: string }) => (
  <button
    type="button"
    data-row
    onClick={onClick}
    className="flex min-h-8 shrink-0 items-center rounded-control -outline-offset-2 px-2 text-left hover:bg-hover focus-visible:bg-hover"
  >
    {children}
  </button>
)

interface CompanionRowProps {
  agent: AgentSummary
  current: boolean
  onChoose: () => void
}

/**
 * The star stands beside the choosing button, not inside it, so a click on it doesn't reach
 * `onChoose`.
 */
function CompanionRow({ agent, current, onChoose }: CompanionRowProps) {
  const picture = useAppStore(pictureOf(agent.id))
  const model = useAppStore(({ models }) => modelLabel(agent.model, models))
  return (
    <div className="group flex items-center rounded-control focus-within:bg-hover hover:bg-hover">
      <button
        type="button"
        data-row
        aria-current={current || undefined}
        onClick={onChoose}
        className="flex min-w-0 flex-1 items-center gap-2 rounded-control -outline-offset-2 py-1.5 pl-2 text-left"
      >
        <span className="w-4 shrink-0">{current && <CheckIcon className="text-accent" />}</span>
        <Avatar name={agent.name} src={picture} px={24} />
        <span className="min-w-0 flex-1">
          <span className="block truncate" title={agent.name}>
            {agent.name}
          </span>
          <span className="block truncate text-quiet text-xs">{model}</span>
        </span>
      </button>
      <StarButton agentId={agent.id} name={agent.name} />
    </div>
  )
}
