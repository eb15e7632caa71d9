// Adds any tool server: a web address, a program, or pasted JSON.

import { useRef, useState } from 'react'
import type { ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { counted } from '../../ui/counted.ts'
import { Choice } from '../../ui/forms/choice.tsx'
import { announceWords } from '../../ui/keyboard/announce.ts'
import { useWork } from '../../ui/use-work.ts'
import { addOrNothing } from '../add-or-nothing.ts'
import type { CatalogEntry } from '../catalog/catalog.ts'
import { FormCard, type FormProps } from './form-card.tsx'
import { firstDraft, inputOf, isReady, type ServerDraft, signsIn } from './server-draft.ts'
import { JsonFields, ProgramFields, WebServerFields } from './server-fields.tsx'

/**
 * How many tools a test result lists by name before it breaks off.
 */
const NAMED_TOOLS = 12

/**
 * `as const` keeps each value a literal type, so what the choice hands back fits the draft's
 * `mode` without a cast.
 */
const MODES = [
  { value: 'manual' as const, label: 'Manually' },
  { value: 'json' as const, label: 'JSON' },
]
const KINDS = [
  { value: 'url' as const, label: 'Web server' },
  { value: 'command' as const, label: 'Program on this computer' },
]

/**
 * The count covers all tools, the names just the first 12: with 14 tools it gives the total, 12
 * names and "…", with exactly 12 no "…". With none, the colon and the names are left out.
 */
function testSummary(tools: ConnectorTool[]): string {
  const count = `Connected. ${counted(tools.length, 'tool')}`
  const names = tools.slice(0, NAMED_TOOLS).map(({ name }) => name)
  return tools.length === 0 ? count : `${count}: ${names.join(', ')}${tools.length > NAMED_TOOLS ? '…' : ''}`
}

/** `entry` is one of the catalog that needs a token. */
export function CustomForm({ agentId, entry, onDone, onCancel }: FormProps & { entry?: CatalogEntry }) {
  const bridge = useBridge()
  const { busy, error, run } = useWork()
  // The initializer runs on mount only, so a different `entry` passed later would not replace what
  // was typed.
  const [draft, setDraft] = useState(() => firstDraft(entry))
  // Testing and adding share one `busy`; this tells which of them is running, and so which button
  // changes its words and whether Cancel may stop it.
  const [isTest, setIsTest] = useState(false)
  // Null means there is no result to show. An empty array is a result too: the server answered but
  // offers no tools.
  const [tested, setTested] = useState<ConnectorTool[] | null>(null)
  // Merges into the latest draft rather than the one from this render, so two changes in quick
  // succession both survive.
  const change = (typed: Partial<ServerDraft>) => setDraft(draft => ({ ...draft, ...typed }))
  const isManual = draft.mode === 'manual'
  const signIn = useRef<AbortController>(null)

  // Clears the old result first, so a failed test can't leave an earlier success on screen. It
  // sends the same input that adding would.
  function test(): void {
    setIsTest(true)
    setTested(null)
    void run(async () => setTested(await bridge.testConnectorInput(inputOf(draft, agentId))))
  }

  // Takes one of three ways: pasted JSON goes to the bridge as text, a server with sign-in is
  // added together with its sign-in, and the rest is saved directly. A failure in any of them
  // throws before `onDone`, so the form stays open with its draft.
  function add(): void {
    setIsTest(false)
    void run(async () => {
      if (!isManual) await bridge.addConnectorsFromJson(draft.json, [agentId])
      else if (signsIn(draft)) {
        // Each attempt needs its own controller, since a signal that was aborted once stays
        // aborted.
        signIn.current = new AbortController()
        const { signal } = signIn.current
        await addOrNothing(bridge, inputOf(draft, agentId), id => bridge.signInConnector(id), signal)
      } else await bridge.saveConnector(inputOf(draft, agentId))
      onDone()
    })
  }

  // A result for a web server says nothing about a program, so a real switch drops it. Choosing
  // the current kind again keeps it.
  function chooseKind(kind: ServerDraft['kind']): void {
    if (kind !== draft.kind) setTested(null)
    change({ kind })
  }

  const adding = signsIn(draft) ? 'Finish in your browser…' : 'Adding…'
  return (
    <FormCard
      title={`Add ${entry?.name ?? 'a server'}`}
      beside={
        <Choice
          label="How to add it"
          quietLabel
          value={draft.mode}
          options={MODES}
          onChange={mode => change({ mode })}
        />
      }
      error={error}
      busy={busy}
      action={busy && !isTest ? adding : 'Add'}
      ready={isReady(draft)}
      onSubmit={add}
      onCancel={() => {
        // Cancel can be pressed while a sign-in is still waiting, so that work is aborted before
        // the form goes. If no sign-in was started, the ref is null and this does nothing.
        signIn.current?.abort(new Error('Sign-in was cancelled.'))
        onCancel()
      }}
      canGiveUp={!isTest && signsIn(draft)}
      extra={
        isManual &&
        !signsIn(draft) && (
          <Button disabled={busy || !isReady(draft)} onClick={test}>
            {busy && isTest ? 'Connecting…' : 'Test connection'}
          </Button>
        )
      }
    >
      {isManual ? (
        <>
          <Choice label="Where it runs" value={draft.kind} options={KINDS} onChange={chooseKind} />
          {draft.kind === 'url' ? (
            <WebServerFields draft={draft} change={change} tokenHelp={entry?.tokenHelp} />
          ) : (
            <ProgramFields draft={draft} change={change} />
          )}
          {tested && (
            <p role="status" ref={announceWords} className="wrap-anywhere text-good leading-normal">
              {testSummary(tested)}
            </p>
          )}
        </>
      ) : (
        <JsonFields draft={draft} change={change} />
      )}
    </FormCard>
  )
}
