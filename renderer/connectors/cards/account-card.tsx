// A tool server of the person's Letta account. Its tools are attached to the companion there, one by one.

import { type ReactNode, useId, useState } from 'react'
import type { Connector, ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { useInnerPart } from '../../ui/keyboard/use-inner-part.ts'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { attachmentState, canSwitch } from './attachment.ts'
import { CardFrame, type CardProps } from './card-frame.tsx'
import { ToolList, ToolRow } from './tool-row.tsx'
import { isBigCatalog, schemaSizeLabel } from './tool-sizes.ts'
import { useCardActions } from './use-card-actions.ts'

/**
 * Counted in characters. A longer description is cut in its row, without a mark.
 */
const LONGEST_DESCRIPTION = 160

/**
 * The card's checkbox attaches or detaches all tools, a row's checkbox only its own, and both go
 * through attach. What is shown as attached comes from the connector in the list, not from local
 * state.
 */
export function AccountCard({ list, connector }: CardProps) {
  const bridge = useBridge()
  const actions = useCardActions(list)
  const [open, setOpen] = useState(false)
  /** The listing about which the person is asked: a newer one may hold other tools. */
  const [confirming, setConfirming] = useState<string | null>(null)
  const { tools } = connector
  // Names the listing that the shown tools came from. It is sent along with each change and tells
  // whether an open question still fits the tools.
  const discoveryId = connector.cloudDiscovery?.discoveryId ?? ''
  const state = attachmentState(connector, list.agentId)
  // Locked while an action of this card runs, the list loads or the state is unproven, so that no
  // change starts on top of another or from tools that are about to be replaced.
  const isLocked = actions.running !== null || list.loading || !canSwitch(connector)
  // A question about 40 tools must not be answered for 60: when a reload brings another
  // discoveryId, the two no longer match and the question disappears by itself.
  const isAsking = confirming === discoveryId && !list.loading

  // Changes the given tools one after another within a single action. Those already in the wanted
  // state are skipped: of 10 tools with 4 attached, switching on sends 6 requests. A failed
  // request ends the loop, so the tools before it stay changed and those after it are left alone.
  function attach(which: ConnectorTool[], attached: boolean): void {
    setConfirming(null)
    void actions.run('switch', async () => {
      for (const { id, enabled } of which) {
        // Asked before each tool, so that the remaining ones are dropped as soon as the list is no
        // longer live.
        if (!list.isLive()) return
        if (enabled !== attached) await bridge.setLettaToolAttached(list.agentId, id, attached, discoveryId)
      }
    })
  }

  // A partial state counts as not on, so a click completes it: 3 of 12 becomes 12 of 12. Only
  // switching on a big catalog asks first; switching off goes ahead at once.
  function turn(): void {
    if (state !== 'on' && isBigCatalog(tools)) setConfirming(discoveryId)
    else attach(tools, state !== 'on')
  }

  // Partial and unknown both look indeterminate; the label tells of the first and the tooltip of
  // the second. The click is settled by turn from the state, not by the checkbox's new value.
  const toggle = (
    <div title={state === 'unknown' ? 'Status unavailable' : undefined}>
      <Checkbox
        label={`On for ${list.companion}${state === 'partial' ? ' (some tools)' : ''}`}
        checked={state === 'on'}
        indeterminate={state === 'partial' || state === 'unknown'}
        disabled={isLocked}
        onChange={turn}
      />
    </div>
  )
  // Choosing tools instead attaches nothing; it only swaps the question for the open card. Focus
  // starts on Cancel, so a stray Enter doesn't switch everything on.
  const question = isAsking && (
    <BigCatalogQuestion list={list} connector={connector} onCancel={() => setConfirming(null)}>
      <Button small look="first" disabled={isLocked} onClick={() => attach(tools, true)}>
        Switch on all {tools.length} tools
      </Button>
      <Button
        small
        onClick={() => {
          setConfirming(null)
          setOpen(true)
        }}
      >
        Choose tools instead
      </Button>
      <Button small look="plain" autoFocus onClick={() => setConfirming(null)}>
        Cancel
      </Button>
    </BigCatalogQuestion>
  )
  // An unknown state comes before any question, since nothing could be switched then.
  const notice = state === 'unknown' ? <Unverified connector={connector} onRetry={list.load} /> : question

  return (
    <CardFrame connector={connector} open={open} onOpen={setOpen} toggle={toggle} notice={notice} error={actions.error}>
      {tools.length > 0 && (
        <>
          <AttachedCount tools={tools} isKnown={state !== 'unknown'} />
          <ToolList>
            {tools.map(tool => (
              <ToolRow
                key={tool.id}
                tool={tool}
                disabled={isLocked || tool.enabled === null}
                onChange={on => attach([tool], on)}
              >
                <p>{tool.description.slice(0, LONGEST_DESCRIPTION)}</p>
              </ToolRow>
            ))}
          </ToolList>
        </>
      )}
    </CardFrame>
  )
}

interface QuestionProps extends CardProps {
  onCancel: () => void
  children: ReactNode
}

function BigCatalogQuestion({ list, connector: { name, tools }, onCancel, children }: QuestionProps) {
  const onKeyDown = useInnerPart(onCancel)
  // Each question gets an id of its own, so that several cards on one page don't share a
  // description.
  const id = useId()
  return (
    <div
      role="alertdialog"
      onKeyDown={onKeyDown}
      aria-label="Switch on all connector tools"
      aria-describedby={id}
      className="flex flex-col gap-3"
    >
      <p id={id} className="leading-normal">
        Switch on all {tools.length} tools from {name} for {list.companion}? {schemaSizeLabel(tools)} will ride along on
        every message, which uses up the companion's context and adds cost. You can instead open the card and tick only
        the tools you need.
      </p>
      <div className="flex flex-wrap gap-2">{children}</div>
    </div>
  )
}

/**
 * Tells why the switches are locked. The discovery's own error comes first; without one, the text
 * depends on whether the catalog was read, and a missing discovery counts as unavailable.
 */
function Unverified({ connector: { cloudDiscovery }, onRetry }: { connector: Connector; onRetry: () => void }) {
  const withoutError =
    cloudDiscovery?.catalog === 'success'
      ? 'The catalog returned no tools; attachment state cannot be verified.'
      : 'Tool catalog unavailable.'
  return (
    <InlineNotice
      kind="warning"
      actions={
        <Button small onClick={onRetry}>
          Retry discovery
        </Button>
      }
    >
      <p className="wrap-anywhere">{cloudDiscovery?.error ?? withoutError}</p>
      <p className="text-quiet text-sm">Changes are disabled until attachment state is verified.</p>
    </InlineNotice>
  )
}

function AttachedCount({ tools, isKnown }: { tools: ConnectorTool[]; isKnown: boolean }) {
  // An enabled of null drops out here just like false, so this count is shown only when isKnown;
  // otherwise only the total is named.
  const on = tools.filter(({ enabled }) => enabled)
  return (
    <div>
      <p className="font-medium">
        {isKnown ? `${on.length} of ${tools.length} tools on` : `Attachment unknown for ${tools.length} tools`}
      </p>
      <p className="text-quiet text-sm">
        {isKnown
          ? `Selected tools: ${schemaSizeLabel(on)} per model request.`
          : 'Selected schema size unknown until attachments are verified.'}
      </p>
    </div>
  )
}
