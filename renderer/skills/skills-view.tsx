// The selected companion's skills: those that it has, and the ways to add one.

import { useAppStore } from '../store/use-app-store.tsx'
import { Lead } from '../ui/layout/prose.tsx'
import { Screen } from '../ui/layout/screen.tsx'
import { Section } from '../ui/layout/section.tsx'
import { inOwnDirection } from '../ui/own-direction.ts'
import { InlineNotice } from '../ui/states/notice.tsx'
import { AskCompanion, FromLink, TargetChoice } from './add-skill.tsx'
import { AddedSkills } from './added-skills.tsx'
import { Collection } from './collection.tsx'
import { useSkills } from './use-skills.ts'

export function SkillsView() {
  const agentId = useAppStore(state => state.agentId)
  // Falls back to general words while no listed agent has the selected id, so that the title and
  // the notices still have a name to show.
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name ?? 'Your agent')
  // Called once here and handed down, because the target picked in `TargetChoice` has to be the
  // one that the link form and the collection install for, and they share one `busy`.
  const session = useSkills(agentId, name)
  // The error goes first below: it also carries a failed read of the added skills, which can stand
  // beside a notice.
  const { error, notice } = session
  return (
    <Screen title={`${inOwnDirection(name)}'s skills`}>
      <Lead>
        Skills teach {name} how to do things, like reading PDFs, using Spotify or keeping an avatar. They're loaded only
        when needed, so adding one doesn't fill up the context.
      </Lead>
      {(error ?? notice) && (
        // It stays in sight for who has added a skill from far down the collection.
        <InlineNotice kind={error ? 'failure' : 'info'} className="wrap-anywhere sticky top-3 z-10 shadow-lifted">
          {error ?? notice}
        </InlineNotice>
      )}
      <AddedSkills session={session} />
      <Section title="Add a skill">
        <TargetChoice session={session} />
        <FromLink session={session} />
        <AskCompanion name={name} />
        <Collection session={session} />
      </Section>
    </Screen>
  )
}
