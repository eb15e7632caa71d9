/*
 * Shows the public catalogue with a search box, and lets a skill be added from it. The catalogue,
 * its error and the installing come from the session, while the fold and the query are held here.
 * The query filters the loaded list on each render, and each row works out for itself whether its
 * skill is already there.
 */
import { useState } from 'react'
import { buildValues } from '../../bridge/build-values.ts'
import type { CatalogSkill } from '../../bridge/requests/skills.ts'
import { CATALOG } from '../../bridge/services/skill-catalog.ts'
import { comparable } from '../../ground/search-words.ts'
import { Button } from '../ui/button.tsx'
import { Field } from '../ui/forms/field.tsx'
import { CardList } from '../ui/layout/card.tsx'
import { EmptyList } from '../ui/states/empty-state.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { FoldHeader, useFold } from './fold.tsx'
import { SkillRow } from './skill-row.tsx'
import type { SkillsSession } from './use-skills.ts'

const ADDRESS = `${buildValues.githubSiteUrl}/${CATALOG.owner}/${CATALOG.repo}`

function matching(skills: CatalogSkill[], query: string): CatalogSkill[] {
  // Each word must occur somewhere in the name or description, in any order: "merge pdf" finds
  // "pdf-tools" described as "merge pages". An empty query gives one empty word, which is in any
  // text, so the whole list stays.
  const words = comparable(query).split(/\s+/)
  return skills.filter(({ name, description }) =>
    words.every(word => comparable(`${name} ${description}`).includes(word)),
  )
}

/** Letta's public skills. A search shows what it finds, also while the list is folded away. */
export function Collection({ session }: { session: SkillsSession }) {
  const { catalog, catalogError } = session
  const fold = useFold('collection', false)
  const [query, setQuery] = useState('')
  // Only spaces count as no search, so they don't unfold the list.
  const wanted = query.trim()
  // Has no list until the catalogue is there, so "No skills match" can't appear while it loads.
  const shown = catalog && matching(catalog, wanted)
  return (
    <section aria-label="Letta's collection" className="flex flex-col gap-2">
      <FoldHeader small title="Letta's collection" count={catalog?.length} {...fold} />
      <Field
        label="Search skills"
        quietLabel
        placeholder="Search skills"
        value={query}
        onChange={event => setQuery(event.target.value)}
      />
      <Failure>{catalogError}</Failure>
      {(fold.open || wanted !== '') && (
        <>
          {!catalog && !catalogError && <Loading />}
          <p className="text-sm">
            <TextLink href={ADDRESS}>From {ADDRESS.replace(/^\w+:\/\//, '')} (MIT)</TextLink>
          </p>
          <CardList>
            {shown?.map(skill => (
              <CollectionRow key={skill.source.path} skill={skill} session={session} />
            ))}
          </CardList>
          {wanted !== '' && shown?.length === 0 && <EmptyList>No skills match "{wanted}".</EmptyList>}
        </>
      )}
    </section>
  )
}

function CollectionRow({ skill, session }: { skill: CatalogSkill; session: SkillsSession }) {
  const { installed, busy, programs, install } = session
  const { source, icon, name, description, needs } = skill
  // `install` gets the same key that `busy` is compared with, so only this row's button shows the
  // work while the others are just disabled.
  const key = `${source.repo}/${source.path}`
  // Compared by name alone, so an installed skill of the same name from any source makes this one
  // read "Added".
  const isAdded = installed?.some(added => added.name === name)
  const action = (
    <Button small disabled={isAdded || busy !== null} busy={busy === key} onClick={() => void install(key, { source })}>
      {isAdded ? 'Added' : 'Add'}
    </Button>
  )
  return <SkillRow {...{ icon, name, description, needs, programs, action }} />
}
