/*
 * Offers the two ways to start as large choices and hands the id of the picked one to the caller,
 * keeping no state itself.
 */
import { LargeChoices } from '../ui/forms/large-choices.tsx'
import { Page } from './page.tsx'

/**
 * The const assertion keeps each id a literal, so a pick fits what onPick accepts.
 */
const CHOICES = [
  {
    id: 'companion',
    title: 'Companion',
    text: 'Start with who they are, who you are, and how you work together. Their memory starts with all of it.',
  },
  { id: 'blank', title: 'Blank agent', text: 'Just a name and a model. It learns as you talk.' },
] as const

export const StartChoice = ({ onPick }: { onPick: (start: 'companion' | 'blank') => void }) => (
  <Page className="pt-1">
    <LargeChoices autofocus options={CHOICES} onPick={onPick} />
  </Page>
)
