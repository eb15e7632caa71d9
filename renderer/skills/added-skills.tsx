import type { SkillSummary } from '../../bridge/requests/skills.ts'
import { Button } from '../ui/button.tsx'
import { Disclosure } from '../ui/disclosure.tsx'
import { Spinner } from '../ui/states/spinner.tsx'
import { FoldHeader, useFold } from './fold.tsx'
import { SkillList, SkillRow } from './skill-row.tsx'
import type { SkillsSession } from './use-skills.ts'

const SOURCE_LABEL: Record<SkillSummary['source'], string> = {
  agent: 'This agent',
  global: 'All agents on this computer',
  bundled: 'Built in',
  project: 'From the working folder',
}

export function AddedSkills({ session }: { session: SkillsSession }) {
  const { installed, loadFailed, busy, programs, remove } = session
  const fold = useFold('added', true)
  const added = installed?.filter(({ source }) => source !== 'bundled')
  const builtIn = installed?.filter(({ source }) => source === 'bundled') ?? []
  return (
    <section aria-label="Added skills" className="flex flex-col gap-3">
      <FoldHeader title="Added skills" count={added?.length} {...fold} />
      {!added && !loadFailed && <Spinner className="text-quiet" />}
      {added && fold.open && (
        <>
          {added.length === 0 && <p className="text-quiet">None yet. Add one below.</p>}
          <SkillList>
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
          </SkillList>
          {builtIn.length > 0 && (
            <Disclosure summary={`${builtIn.length} built-in skills`}>{() => <BuiltIn skills={builtIn} />}</Disclosure>
          )}
        </>
      )}
    </section>
  )
}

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
