import { STEPS, type StepId } from './questions.ts'

/** Every step is open at any time, in any order. */
export const StepBar = ({ current, onOpen }: { current: StepId; onOpen: (step: StepId) => void }) => (
  <nav aria-label="Steps" className="-mx-5 border-line border-b px-5 pb-3">
    <ol className="flex gap-0.5">
      {STEPS.map(({ id, label }, index) => (
        <li key={id} className="min-w-0">
          <button
            type="button"
            aria-current={id === current ? 'step' : undefined}
            onClick={() => onOpen(id)}
            className="group flex h-[34px] w-full items-center gap-2 rounded-control px-2 text-quiet transition-colors hover:bg-hover hover:text-ink aria-[current]:bg-chosen aria-[current]:font-medium aria-[current]:text-ink"
          >
            <span className="grid size-5 shrink-0 place-items-center rounded-full border border-line-strong text-xs group-aria-[current]:border-accent group-aria-[current]:bg-accent group-aria-[current]:text-on-accent">
              {index + 1}
            </span>
            <span className="truncate">{label}</span>
          </button>
        </li>
      ))}
    </ol>
  </nav>
)
