/*
 * Shows the model providers of the current connection, or a notice in their place. The outer
 * component decides from the connection state whether there is a list to show at all. The inner
 * one reads the providers from the store, narrows them by the search text and lets one row at a
 * time stand open. Data comes back through the store, not from the reading call itself, so a
 * refresh reaches the rows by way of the `providers` selector.
 */
import { useState } from 'react'
import { useAppStore } from '../store/use-app-store.tsx'
import { Field } from '../ui/forms/field.tsx'
import { CardList } from '../ui/layout/card.tsx'
import { Lead } from '../ui/layout/prose.tsx'
import { ConnectionStatus } from '../ui/states/connection-status.tsx'
import { EmptyList } from '../ui/states/empty-state.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { ReadingState } from '../ui/states/reading-state.tsx'
import { useReading } from '../ui/use-reading.ts'
import { findProviders } from './provider-order.ts'
import { ProviderRow } from './provider-row.tsx'

/** Where models come from: what is connected, and everything that could be. */
export function ProvidersPanel() {
  const connection = useAppStore(state => state.connection)
  // A key that is typed for one account is never sent to another.
  const identity = useAppStore(state => state.backendIdentity)
  // Selects a boolean, not the list, so this component isn't rendered again when just the contents
  // of the list change.
  const isKnown = useAppStore(state => state.providers !== null)
  const onCloud = connection?.backend === 'cloud'
  // With the list already in the store, a connection that drops doesn't take the panel away; the
  // status fills it only while nothing is known.
  if (connection?.status !== 'ready' && !isKnown) return <ConnectionStatus />
  if (connection?.status === 'ready' && !connection.providers)
    return (
      <InlineNotice>
        {onCloud
          ? 'Ruror Oviva manages model access. Provider setup here applies to the local backend.'
          : 'Model providers are set up on the server this app is connected to.'}
      </InlineNotice>
    )
  // The identity is the key of the list, so a change of account mounts it anew and drops the
  // search text, the open row and whatever was typed inside a row.
  return (
    <>
      <Lead>
        {onCloud
          ? 'Connected to your Letta account, so your Cloud agents can use them on any device. Keys and sign-ins are kept by Ruror Oviva.'
          : 'Your agents send prompts to these providers. Keys are stored by the Letta runtime on the machine it runs on.'}
      </Lead>
      <ProviderList key={identity} onCloud={onCloud} />
    </>
  )
}

function ProviderList({ onCloud }: { onCloud: boolean }) {
  const providers = useAppStore(state => state.providers)
  const readProviders = useAppStore(state => state.readProviders)
  const reloadModels = useAppStore(state => state.reloadModels)
  const [search, setSearch] = useState('')
  // One id rather than a flag per row: opening a second provider closes the first. It also serves
  // as the round of the reading below.
  const [openId, setOpenId] = useState<string | null>(null)
  // Who comes here, or looks at one of them, wants to know what a model server has by now.
  const { error, read } = useReading(
    'providers',
    () => (onCloud ? readProviders() : reloadModels().catch(readProviders)),
    { round: openId },
  )
  const state = <ReadingState reading={{ value: providers, error, read }} />
  // Before the first list arrives the reading state stands alone. Afterwards it stays above the
  // rows, so an error in a later read leaves them in view.
  if (!providers) return state
  const found = findProviders(providers, search)
  return (
    <div className="flex flex-col gap-3">
      {state}
      <Field
        label="Search providers"
        quietLabel
        type="search"
        placeholder="Search providers"
        value={search}
        onChange={event => setSearch(event.target.value)}
      />
      {found.length === 0 && <EmptyList>No providers match.</EmptyList>}
      <CardList>
        {found.map(provider => (
          <ProviderRow
            key={provider.id}
            provider={provider}
            open={provider.id === openId}
            onOpenChange={open => setOpenId(open ? provider.id : null)}
          />
        ))}
      </CardList>
    </div>
  )
}
