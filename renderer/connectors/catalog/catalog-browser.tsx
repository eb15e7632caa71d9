/*
 * Shows the catalog by category, narrowed by a search, and adds an entry to the current agent when
 * its tile is clicked. An entry that needs a token is handed to the parent; the others are saved,
 * signed in to if needed, and tested before the parent is told to reload. The tile being connected
 * and the last failure are kept as state, and both are shown in place of that tile's description.
 */
import { useState } from 'react'
import type { Connector } from '../../../bridge/requests/connectors.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { BrandLogo } from '../../ui/pictures/brand-logo.tsx'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { addOrNothing } from '../add-or-nothing.ts'
import { Tile, Tiles } from '../tile.tsx'
import { CATALOG, CATEGORIES, type CatalogEntry } from './catalog.ts'

interface CatalogBrowserProps {
  agentId: string
  connectors: Connector[]
  onAdded: () => Promise<void>
  onNeedsToken: (entry: CatalogEntry) => void
}

/**
 * Each word has to occur somewhere in the name, description or category, in any order and also
 * inside longer words. "NOTES everyday" finds Notion by its description and category. A blank
 * query yields only empty words, which every text contains, so the whole catalog is shown.
 */
function search(query: string): CatalogEntry[] {
  const words = query.toLowerCase().split(/\s+/)
  return CATALOG.filter(({ name, description, category }) => {
    const text = `${name} ${description} ${category}`.toLowerCase()
    return words.every(word => text.includes(word))
  })
}

export function CatalogBrowser({ agentId, connectors, onAdded, onNeedsToken }: CatalogBrowserProps) {
  const bridge = useBridge()
  const [query, setQuery] = useState('')
  const [connecting, setConnecting] = useState<CatalogEntry | null>(null)
  const [failure, setFailure] = useState<{ entry: CatalogEntry; text: string } | null>(null)
  const shown = search(query)

  // A token entry returns before any state changes, so an earlier failure stays on its tile.
  async function connect(entry: CatalogEntry): Promise<void> {
    if (entry.auth === 'token') return onNeedsToken(entry)
    setFailure(null)
    setConnecting(entry)
    const { id: preset, name, url } = entry
    try {
      // Signing in and testing happen inside the callback because they need the saved id, and
      // because a failure there must take the new connector away again.
      await addOrNothing(bridge, { name, kind: 'url', url, agentIds: [agentId], preset }, async id => {
        if (entry.auth === 'signin') await bridge.signInConnector(id)
        await bridge.testConnector(id)
      })
      await onAdded()
    } catch (error) {
      setFailure({ entry, text: requestFailure(error) })
    }
    // Reached after success and failure alike; otherwise the tiles would stay disabled.
    setConnecting(null)
  }

  function noteOf(entry: CatalogEntry) {
    // Comparing by identity works because `search` filters `CATALOG` without copying its entries.
    if (entry === connecting) return entry.auth === 'signin' ? 'Finish signing in in your browser…' : 'Connecting…'
    if (entry !== failure?.entry) return entry.description
    return (
      <span role="alert" className="text-bad">
        {failure.text}
      </span>
    )
  }

  function tileOf(entry: CatalogEntry) {
    // A server that was added by hand counts too if its URL is the same to the letter.
    const isAdded = connectors.some(({ preset, url }) => preset === entry.id || url === entry.url)
    return (
      <Tile
        key={entry.id}
        logo={<BrandLogo brand={entry.brand ?? entry.id} label={entry.name} />}
        name={entry.name}
        badge={isAdded ? 'Added' : entry.auth === 'none' ? 'No account' : undefined}
        title={entry.url}
        disabled={isAdded || connecting !== null}
        onClick={() => connect(entry)}
      >
        {noteOf(entry)}
      </Tile>
    )
  }

  return (
    <Section title="Browse connectors">
      <Field
        label="Search connectors"
        quietLabel
        type="search"
        placeholder="Search connectors"
        value={query}
        onChange={event => setQuery(event.target.value)}
      />
      {shown.length === 0 && <EmptyList>Nothing matches. Use "Add a server" for anything else.</EmptyList>}
      {CATEGORIES.filter(category => shown.some(entry => entry.category === category)).map(category => (
        <div key={category}>
          <h3 className="mb-2 font-medium text-quiet text-sm">{category}</h3>
          <Tiles>{shown.filter(entry => entry.category === category).map(tileOf)}</Tiles>
        </div>
      ))}
    </Section>
  )
}
