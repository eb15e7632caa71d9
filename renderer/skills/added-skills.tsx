/*
 * Lists the installed skills in two groups: those added, one row each, and the built-in ones,
 * folded under their count and without a button. The skills, the busy mark and the removal all
 * come from the session; only the fold is held here.
 */
import type { SkillSummary } from '../../bridge/requests/skills.ts'
import { Button } from '../ui/button.tsx'
import { counted } from '../ui/counted.ts'
import { Disclosure } from '../ui/disclosure.tsx'
import { CardList } from '../ui/layout/card.tsx'
import { EmptyList } from '../ui/states/empty-state.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { FoldHeader, useFold } from './fold.tsx'
import { SkillRow } from './skill-row.tsx'
import type { SkillsSession } from './use-skills.ts'

/**
 * Typed as a full record, so a new source won't compile until it has a label.
 */
const SOURCE_LABEL: Record<SkillSummary['source'], string> = {
  agent: 'This agent',
  global: 'All agents on this computer',
  bundled: 'Built in',
  project: 'From the working folder',
}

export function AddedSkills({ session }: { session: SkillsSession }) {
  const { installed, loadFailed, busy, programs, remove } = session
  // Open at first, until the person has folded it once.
  const fold = useFold('added', true)
  // Stays undefined until the skills are loaded, which keeps "still loading" apart from "none".
  // With five installed and two of them built in, the heading counts 3 and the fold below holds 2.
  const added = installed?.filter(({ source }) => source !== 'bundled')
  const builtIn = installed?.filter(({ source }) => source === 'bundled') ?? []
  return (
    <section aria-label="Added skills" className="flex flex-col gap-3">
      <FoldHeader title="Added skills" count={added?.length} {...fold} />
      {!added && !loadFailed && <Loading />}
      {added && fold.open && (
        <>
          {added.length === 0 && <EmptyList>None yet. Add one below.</EmptyList>}
          <CardList>
            {added.map(skill => (
              <SkillRow
                key={`${skill.source} ${skill.id}`}
                icon={null}
                name={skill.name}
                description={skill.description}
                meta={SOURCE_LABEL[skill.source]}
                needs={skill.needs}
                programs={programs}
                action={
                  skill.source !== 'project' && (
                    <Button small disabled={busy !== null} busy={busy === skill.id} onClick={() => void remove(skill)}>
                      Remove
                    </Button>
                  )
                }
              />
            ))}
          </CardList>
          {builtIn.length > 0 && (
            <Disclosure summary={counted(builtIn.length, 'built-in skill')}>
              {() => <BuiltIn skills={builtIn} />}
            </Disclosure>
          )}
        </>
      )}
    </section>
  )
}

/**
 * The id is enough as a key, as these share one source. The rows above put the source in front,
 * since two sources may hold the same id.
 */
const BuiltIn = ({ skills }: { skills: SkillSummary[] }) => (
  <dl className="mt-1 flex flex-col gap-2 pl-[22px] text-sm leading-normal">
    {skills.map(({ id, name, description }) => (
      <div key={id}>
        <dt className="font-medium">{name}</dt>
        <dd className="text-quiet">{description}</dd>
      </div>
    ))}
  </dl>
)
