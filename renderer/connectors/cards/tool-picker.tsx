// Which of a connector's tools are on, by group or one by one.

import { useState } from 'react'
import type { ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { counted } from '../../ui/counted.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { useWork } from '../../ui/use-work.ts'
import { ToolList, ToolRow } from './tool-row.tsx'
import { sizeLabel, tokensOf } from './tool-sizes.ts'

/**
 * The limit itself still counts as few: three groups are drawn in full, and folding starts with
 * the fourth.
 */
const GROUPS_ALWAYS_SHOWN = 3
const A_LOT_OF_TOKENS = 25_000

/**
 * Keeps the very same tool objects in their order, so the results can be handed on to code that
 * compares by identity.
 */
const switchedOn = (tools: ConnectorTool[]) => tools.filter(({ enabled }) => enabled)

interface ToolPickerProps {
  connectorId: string
  tools: ConnectorTool[]
  onChange: (tools: ConnectorTool[]) => void
}

export function ToolPicker({ connectorId, tools, onChange }: ToolPickerProps) {
  const bridge = useBridge()
  const { error, run } = useWork()
  const [listed, setListed] = useState<string | null>(null)
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render, also when the list goes from empty to filled.
  if (tools.length === 0) return <p className="text-quiet">Connected, but it has no tools.</p>

  // Matches by object identity, so `which` must hold objects from the current `tools`; copies
  // would match nothing. The new list goes to `onChange` before the bridge answers, and a refusal
  // only fills `error`: the ticks aren't turned back here.
  function turn(which: ConnectorTool[], enabled: boolean): void {
    const next = tools.map(tool => (which.includes(tool) ? { ...tool, enabled } : tool))
    onChange(next)
    // Sends the names of the whole set that is on, not the change. With `a` on and `c` just
    // ticked, the bridge gets both names.
    void run(() =>
      bridge.setConnectorTools(
        connectorId,
        switchedOn(next).map(({ name }) => name),
      ),
    )
  }

  const groups = [...Map.groupBy(tools, ({ group }) => group)]
  // With groups A to D and only A on, B, C and D are folded. Ticking one tool in C takes C out of
  // the fold on the next render.
  const folded = groups.length > GROUPS_ALWAYS_SHOWN ? groups.filter(([, its]) => switchedOn(its).length === 0) : []
  // One `listed` name serves all groups, so opening a group closes the one that was open.
  const rowOf = ([name, its]: (typeof groups)[number]) => (
    <ToolGroup
      key={name}
      name={name}
      tools={its}
      open={listed === name}
      onOpen={open => setListed(open ? name : null)}
      onTurn={turn}
    />
  )
  const tokens = tokensOf(switchedOn(tools))
  // Only tools that are on count. Exactly 25,000 tokens gives no warning, 25,001 does.
  const isALot = tokens > A_LOT_OF_TOKENS
  return (
    <div className="flex flex-col gap-1">
      <p className="font-medium">What it can do:</p>
      {groups.filter(group => !folded.includes(group)).map(rowOf)}
      {folded.length > 0 && (
        <Disclosure
          summary={`More tools · ${counted(folded.length, 'group')}, ${counted(folded.flatMap(([, its]) => its).length, 'tool')}, all off`}
        >
          {() => folded.map(rowOf)}
        </Disclosure>
      )}
      <p className={`mt-1 text-sm ${isALot ? 'text-bad' : 'text-quiet'}`}>
        Adds about {sizeLabel(tokens)} tokens to every message.
        {isALot && " That's a lot. Turn off what you don't need, or the agent may run out of room."}
      </p>
      <Failure>{error}</Failure>
    </div>
  )
}

interface ToolGroupProps {
  name: string
  tools: ConnectorTool[]
  open: boolean
  onOpen: (open: boolean) => void
  onTurn: (tools: ConnectorTool[], on: boolean) => void
}

function ToolGroup({ name, tools, open, onOpen, onTurn }: ToolGroupProps) {
  const on = switchedOn(tools).length
  // A group comes from `Map.groupBy` and so has at least one tool, which keeps 0 of 0 from passing
  // as all on. A mixed group, such as 1 of 3, is switched fully on by a click; only a full one is
  // switched off.
  const allOn = on === tools.length
  const hasSeveral = tools.length > 1
  return (
    <div>
      <div className="flex min-h-8 items-center gap-2">
        <Checkbox
          label={name}
          checked={allOn}
          indeterminate={on > 0 && !allOn}
          onChange={() => onTurn(tools, !allOn)}
        />
        <span className="whitespace-nowrap text-hint text-sm">
          {hasSeveral && `${on}/${tools.length} · `}
          {sizeLabel(tokensOf(tools))}
        </span>
        {hasSeveral && (
          <Button small look="plain" aria-expanded={open} onClick={() => onOpen(!open)}>
            {open ? 'Hide' : 'Choose'}
          </Button>
        )}
      </div>
      {open && hasSeveral && (
        <ToolList>
          {tools.map(tool => (
            <ToolRow key={tool.id} tool={tool} onChange={enabled => onTurn([tool], enabled)}>
              <p title={tool.description} className="truncate">
                {tool.description}
              </p>
            </ToolRow>
          ))}
        </ToolList>
      )}
    </div>
  )
}
