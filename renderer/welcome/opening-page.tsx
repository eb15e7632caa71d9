/*
 * Asks the first question of the guide, whether the person already has an agent. The answer is
 * stored as `path` together with the next page, and later pages read it to choose their content
 * and where Back leads. Skipping ends the guide from here.
 */
import { LargeChoices } from '../ui/forms/large-choices.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { GuidePage } from './guide-page.tsx'
import type { PageProps } from './way.ts'

const PATHS = [
  {
    id: 'existing',
    title: 'I already have an agent',
    text: 'From Ruror Oviva, Verur Uzaz or Letta Desktop. Pick up where you left off.',
  },
  {
    id: 'new',
    title: "I'm new here",
    text: 'Create your companion: who they are, who you are, and how you work together.',
  },
] as const

export const OpeningPage = ({ go, end }: PageProps) => (
  <GuidePage
    title="Welcome to Tallowmere"
    description="A home for your AI companions. They remember what matters across every chat, and you can see and shape that memory."
  >
    <LargeChoices options={PATHS} onPick={path => go({ path, page: path === 'existing' ? 'existing' : 'where' })} />
    <TextLink onClick={end}>Skip for now</TextLink>
  </GuidePage>
)
