import { Page } from './page.tsx'

const CHOICES = [
  {
    id: 'companion',
    title: 'Companion',
    text: 'Start with who they are, who you are, and how you work together. Their memory starts with all of it.',
  },
  { id: 'blank', title: 'Blank agent', text: 'Just a name and a model. It learns as you talk.' },
] as const

export const StartChoice = ({ onPick }: { onPick: (start: 'companion' | 'blank') => void }) => (
  <Page className="flex flex-col gap-2 pt-1">
    {CHOICES.map(({ id, title, text }, index) => (
      <button
        key={id}
        type="button"
        data-autofocus={index === 0 ? true : undefined}
        onClick={() => onPick(id)}
        className="rounded-box border border-line bg-card px-4 py-3.5 text-left transition-colors hover:border-line-hover hover:bg-hover"
      >
        <span className="block font-medium">{title}</span>
        <span className="mt-1 block text-quiet leading-normal">{text}</span>
      </button>
    ))}
  </Page>
)
