interface LargeChoicesProps<Id extends string> {
  options: readonly { id: Id; title: string; text: string }[]
  onPick: (id: Id) => void
  /** The first one has the keyboard at once, and so looks proposed. */
  autofocus?: boolean
}

/** Ways to go on from here, each with a word of explanation. */
export const LargeChoices = <Id extends string>({ options, onPick, autofocus }: LargeChoicesProps<Id>) => (
  <div className="flex flex-col gap-2">
    {options.map(({ id, title, text }, index) => (
      <button
        key={id}
        type="button"
        data-autofocus={(autofocus && index === 0) || undefined}
        onClick={() => onPick(id)}
        className="rounded-box border border-line-strong bg-card px-4 py-3.5 text-left transition-colors hover:border-line-hover hover:bg-hover"
      >
        <span className="block font-medium">{title}</span>
        <span className="mt-1 block text-quiet leading-normal">{text}</span>
      </button>
    ))}
  </div>
)
