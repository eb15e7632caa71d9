// Which tools the selected companion gets.

import { useEffect, useRef, useState } from 'react'
import { ownerOf } from '../store/connection/backend-identity.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Lead } from '../ui/layout/prose.tsx'
import { Screen } from '../ui/layout/screen.tsx'
import { Section } from '../ui/layout/section.tsx'
import { EmptyList } from '../ui/states/empty-state.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { AddTiles, type FormName } from './add-tiles.tsx'
import { BuiltInCards } from './built-in-cards.tsx'
import { AllConnectorsSwitch } from './cards/all-connectors-switch.tsx'
import { ConnectorCard } from './cards/connector-card.tsx'
import type { CatalogEntry } from './catalog/catalog.ts'
import { CatalogBrowser } from './catalog/catalog-browser.tsx'
import { CustomForm } from './forms/custom-form.tsx'
import { ElevenLabsSetup } from './forms/elevenlabs-setup.tsx'
import { ImportPanel } from './forms/import-panel.tsx'
import { type ConnectorList, useConnectorList } from './use-connector-list.ts'

/**
 * Until an agent is selected, the screen shows just its title, with "your agent" standing in for a
 * name it can't find. The owner is the key of the inner component, so a change of owner mounts it
 * afresh and drops its open form and its count of additions.
 */
export function ConnectorsView() {
  const agentId = useAppStore(state => state.agentId)
  const owner = useAppStore(ownerOf)
  const companion = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name ?? 'your agent')
  return (
    <Screen title={`${companion}'s connectors`}>
      {agentId && <ConnectorsForContext key={owner} agentId={agentId} companion={companion} />}
    </Screen>
  )
}

/**
 * Holds the connector list and the one form that may be open. While a form is open, the tiles, the
 * built-in cards and the catalog make way for it; the companion's own connectors stay on screen
 * either way.
 */
function ConnectorsForContext({ agentId, companion }: { agentId: string; companion: string }) {
  const list = useConnectorList(agentId, companion)
  // Null means that no form is open. `entry` is set by the catalog alone, when a pick there needs
  // a token, and it then fills in the custom form.
  const [form, setForm] = useState<{ name: FormName; entry?: CatalogEntry } | null>(null)
  const page = useRef<HTMLDivElement>(null)
  // A count and not a flag, so that a second addition changes the value again and reruns the
  // effect below.
  const [additions, setAdditions] = useState(0)
  // What was added is the list's last card, which lies far below the form.
  useEffect(() => {
    // Effects also run on mount, and without this the page would jump down to a card as soon as it
    // opened.
    if (additions === 0) return
    const card = page.current?.querySelector('article:last-of-type')
    card?.scrollIntoView({ block: 'center' })
    // The card has just been centred, and a plain focus call could scroll the page again.
    card?.querySelector('button')?.focus({ preventScroll: true })
  }, [additions])
  const formProps = {
    agentId,
    onCancel: () => setForm(null),
    // The order matters: the form closes, the list reloads, and only then does the count rise, so
    // the effect looks for the last card after the new one was fetched. If the reload throws, the
    // count stays and nothing scrolls.
    async onDone() {
      setForm(null)
      await list.load()
      setAdditions(count => count + 1)
    },
  }
  return (
    <div ref={page} data-keeps-place className="contents">
      <Lead>
        Connectors give {companion} extra tools, like a voice, your calendar or your own apps. They use MCP, the same
        standard Claude uses. {companion} asks before using one unless you allow it.
      </Lead>
      {list.error && <InlineNotice kind="failure">{list.error}</InlineNotice>}
      {!form && <AddTiles list={list} onOpen={name => setForm({ name })} />}
      {form?.name === 'elevenlabs' && <ElevenLabsSetup {...formProps} />}
      {form?.name === 'custom' && <CustomForm {...formProps} entry={form.entry} />}
      {form?.name === 'import' && <ImportPanel {...formProps} candidates={list.imports} />}
      {!form && <BuiltInCards />}
      <YourConnectors list={list} isAdding={form !== null} />
      {!form && (
        <CatalogBrowser
          agentId={agentId}
          connectors={list.connectors ?? []}
          onAdded={list.load}
          onNeedsToken={entry => setForm({ name: 'custom', entry })}
        />
      )}
    </div>
  )
}

/**
 * A missing `connectors` means not loaded yet, which is different from an empty array. The loading
 * state shows only in the first case, so cards already there stay during a refresh. "No connectors
 * yet" needs an empty list, no Letta error that could explain it, and no open form.
 */
function YourConnectors({ list, isAdding }: { list: ConnectorList; isAdding: boolean }) {
  const { connectors, lettaError, loading } = list
  return (
    <Section
      title="Your connectors"
      beside={connectors && connectors.length > 0 && <AllConnectorsSwitch list={list} connectors={connectors} />}
    >
      {lettaError && (
        <InlineNotice kind="warning">Couldn't load the connectors on your Letta account: {lettaError}</InlineNotice>
      )}
      <div className="flex items-center gap-3">
        <Button small onClick={list.refresh}>
          Refresh connectors
        </Button>
        <p role="status" className="min-w-0 truncate text-quiet text-sm">
          {loading && 'Checking connector catalogs and attachments… Changes are disabled while checking.'}
        </p>
      </div>
      {loading && !connectors && <Loading />}
      {connectors?.length === 0 && !lettaError && !isAdding && <EmptyList>No connectors yet.</EmptyList>}
      {connectors?.map(connector => (
        <ConnectorCard key={connector.id} list={list} connector={connector} />
      ))}
    </Section>
  )
}
