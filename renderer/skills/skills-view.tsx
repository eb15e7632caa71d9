// The selected companion's skills: those that it has, and the ways to add one.
import { useAppStore } from '../store/use-app-store.tsx'
import { BackToChat } from '../ui/layout/back-to-chat.tsx'
import { ScreenHeader } from '../ui/layout/screen-header.tsx'
import { Section } from '../ui/layout/section.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { AskCompanion, FromLink, TargetChoice } from './add-skill.tsx'
import { AddedSkills } from './added-skills.tsx'
import { Collection } from './collection.tsx'
import { useSkills } from './use-skills.ts'

export function SkillsView() {
  const agentId = useAppStore(state => state.agentId)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name ?? 'Your agent')
  const session = useSkills(agentId, name)
  const { error, notice } = session
  return (
    <div className="flex h-full min-w-0 flex-1 flex-col">
      <ScreenHeader back={<BackToChat />} title={`${name}'s skills`} />
      <div className="relative min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-[720px] flex-col gap-6 px-6 pt-6 pb-12">
          <p className="text-quiet leading-normal">
            Skills teach {name} how to do things, like reading PDFs, using Spotify or keeping an avatar. They're loaded
            only when needed, so adding one doesn't fill up the context.
          </p>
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
        </div>
      </div>
    </div>
  )
}
