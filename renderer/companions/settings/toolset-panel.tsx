/*
 * Shows the tool sets that the runtime offers and this panel has words for, and sets the chosen
 * one without a save button. The panel reads a view from the bridge; a pick sends a request, and
 * its answer replaces the view. Until then the pick is shown on top of the old view, so a refusal
 * needs no undoing.
 */
import { useState } from 'react'
import type { ToolsetView } from '../../../bridge/requests/agent-settings.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { ChoiceList } from '../../ui/forms/choice-list.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { useWork } from '../../ui/use-work.ts'

/**
 * The keys are the ids the panel knows. An id without an entry is not offered, even if the runtime
 * lists it.
 */
const FRIENDLY = {
  auto: { name: 'Automatic', description: 'Picks the right set for the model. Recommended.' },
  default: { name: 'Claude-style tools', description: "Best for Claude and most models other than OpenAI's." },
  codex: { name: 'Codex-style tools', description: 'Best for OpenAI GPT models.' },
  letta: { name: 'Letta all-in-one (experimental)', description: 'One set meant to work with every model.' },
  none: {
    name: 'No built-in tools',
    description: 'Only skills and connected tools. For a companion that mostly chats.',
  },
}

type Toolset = keyof typeof FRIENDLY

/**
 * Looks at own keys only, so an id such as "toString" doesn't pass by way of the prototype.
 */
const isKnown = (id: string): id is Toolset => Object.hasOwn(FRIENDLY, id)

/** Which of the runtime's own tools a companion has; a choice applies at once. */
export function ToolsetPanel({ agentId }: { agentId: string }) {
  const bridge = useBridge()
  const { value: view, error: readError, tell: setView } = useReading(agentId, () => bridge.getToolset(agentId))
  const { busy, error, run } = useWork({ toldLater: true })
  // Not cleared after a request. It is passed on only while `busy`, so once the work ends the
  // preference in the view counts again.
  const [picked, setPicked] = useState<Toolset | null>(null)

  // The pick is set before the request starts, so the radio moves at once and not when the answer
  // comes.
  function pick(toolset: Toolset) {
    setPicked(toolset)
    void run(async () => setView(await bridge.setToolset(agentId, toolset)))
  }

  return (
    <Section title="Tools" lead="The built-in tools the agent can use, such as files, commands and the web.">
      {view ? <Toolsets view={view} picked={busy ? picked : null} onPick={pick} /> : !readError && <Loading />}
      <Failure>{readError ?? error}</Failure>
    </Section>
  )
}

interface ToolsetsProps {
  view: ToolsetView
  /** The one that is being set: it shows as chosen already. */
  picked: Toolset | null
  onPick: (toolset: Toolset) => void
}

function Toolsets({ view: { preference, current, options }, picked, onPick }: ToolsetsProps) {
  // Keeps the order in which the runtime lists them.
  const offered = options.map(({ id }) => id).filter(isKnown)
  if (offered.length === 0) return null
  // If this is an id without an entry, the list gets null and no radio is chosen.
  const chosen = picked ?? preference
  // Only the automatic choice needs to say what it came to: `codex` is shown as "Codex-style
  // tools", while an id without an entry, such as "gemini", is shown as it is.
  const inUse = preference === 'auto' && current && (isKnown(current) ? FRIENDLY[current].name : current)
  return (
    <ChoiceList
      label="Tool set"
      quietLabel
      value={isKnown(chosen) ? chosen : null}
      disabled={picked !== null}
      onChange={onPick}
      options={offered.map(id => ({
        value: id,
        label: (
          <>
            {FRIENDLY[id].name}
            {id === 'auto' && inUse && <span className="font-normal text-quiet"> (using {inUse})</span>}
            {id === picked && <Spinner size={14} className="ml-2 inline" />}
          </>
        ),
        detail: FRIENDLY[id].description,
      }))}
    />
  )
}
