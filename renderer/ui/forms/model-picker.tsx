/*
 * A searchable list for choosing a model; the chosen value itself stays with the caller. Opening
 * takes a snapshot of the models and asks the store to load them anew. While the list is open,
 * whatever arrives is put in the snapshot's order and then filtered by the query. A choice by
 * click or by Enter ends in `choose`, which hands `onChange` a value made from the model and an
 * effort, empties the query and closes.
 */
import { Combobox } from '@base-ui/react/combobox'
import { type ComponentProps, type ReactNode, useState } from 'react'
import type { ModelSummary } from '../../../bridge/records/agents.ts'
import { modelLabel, resolveModel, valueForModel } from '../../store/model-choice.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { CheckIcon, ChevronDownIcon, SearchIcon } from '../icons.tsx'
import { useGivingWay } from '../overlays/use-giving-way.ts'

/**
 * Matches beyond this get no row until the query is narrowed, not even the chosen model.
 */
const MAX_RESULTS = 60

/** The models in whose words every term of the query occurs, in any order. */
export function searchModels(models: ModelSummary[], query: string): ModelSummary[] {
  // An empty query gives one empty term, and spaces at either end give one too. Every text
  // contains the empty string, so such terms exclude nothing.
  const terms = query.toLowerCase().split(/\s+/)
  // The parts are joined by spaces and a term holds none, so no term can match across two of them.
  const words = ({ label, handle, source }: ModelSummary) => `${label} ${handle} ${source?.label ?? ''}`.toLowerCase()
  return models.filter(model => terms.every(term => words(model).includes(term))).slice(0, MAX_RESULTS)
}

/** Those that are known stay in their places, so that nobody who is just choosing one gets another. */
function inOrderOf(known: ModelSummary[], models: ModelSummary[]): ModelSummary[] {
  // Models are matched by handle, so one whose label or source has changed still keeps its place.
  const placeOf = new Map(known.map(({ handle }, place) => [handle, place]))
  // A new model gets the place after the last known one. With one, two known and three, two, one
  // arriving, the places are 2, 1, 0 and the result is one, two, three. The sort is stable, so
  // several new ones stay in the order they came in. Known models that didn't arrive again are
  // gone.
  const place = ({ handle }: ModelSummary) => placeOf.get(handle) ?? known.length
  return models.toSorted((one, other) => place(one) - place(other))
}

interface ModelPickerProps {
  /** What it chooses, for screen readers. */
  label?: string
  /** Names a model by a reasoning tier, its id, its handle or its short name. */
  value: string | null
  /** The reasoning effort in force: another model keeps it when it can. */
  effort?: string | null
  /**
   * When empty, the picker is disabled.
   */
  models: ModelSummary[]
  /**
   * Gets what `valueForModel` returns, such as a tier's id, not the model itself.
   */
  onChange: (value: string) => void
  disabled?: boolean
  placement?: 'top' | 'bottom'
  compact?: boolean
  placeholder?: string
  /** What has the keyboard once it is closed, when that isn't always its button. */
  finalFocus?: ComponentProps<typeof Combobox.Popup>['finalFocus']
  /**
   * Is handed the function that closes the picker, for entries that lead elsewhere.
   */
  footer?: (close: () => void) => ReactNode
}

export function ModelPicker(props: ModelPickerProps) {
  const { label = 'Model', value, onChange, disabled = false, placement = 'top', compact, footer } = props
  const [open, setOpen] = useState(false)
  // Used for the order alone; what is on offer comes from the props.
  const [known, setKnown] = useState(props.models)
  const models = open ? inOrderOf(known, props.models) : props.models
  const [query, setQuery] = useState('')
  // Nothing may be found for the value: then no row is selected and no effort is taken from it.
  const resolved = resolveModel(value, models)
  const results = searchModels(models, query)
  const close = () => setOpen(false)
  // Closes the list when the store's `giveWay` is called.
  useGivingWay(open, close)
  const reloadModels = useAppStore(state => state.reloadModels)

  // `close` goes past this function and leaves the snapshot as it is. That does no harm, since the
  // next opening takes a new one. When the reload fails, the error is dropped and the models
  // already there stay on offer.
  function changeOpen(open: boolean) {
    setOpen(open)
    setKnown(props.models)
    // A model server may have been started since, or got another model.
    if (open) reloadModels().catch(() => {})
  }

  function choose(model: ModelSummary) {
    // The caller's effort comes first, then that of the present value; with neither,
    // `valueForModel` gets undefined. Going from `one` at `high` to `three` gives `three-high`.
    onChange(valueForModel(model, props.effort ?? resolved?.effort))
    // Has to be done here, because `onInputValueChange` below lets only typed changes through.
    setQuery('')
    close()
  }

  return (
    <Combobox.Root
      items={models}
      filteredItems={results}
      itemToStringLabel={(model: ModelSummary) => model.label}
      isItemEqualToValue={(model, chosen) => model.handle === chosen.handle}
      value={resolved?.model ?? null}
      onValueChange={model => model && choose(model)}
      open={open}
      onOpenChange={changeOpen}
      inputValue={query}
      // Closing leaves the words for the next time; only the person changes them.
      onInputValueChange={(words, { reason }) => reason === 'input-change' && setQuery(words)}
      autoHighlight
      disabled={disabled || models.length === 0}
    >
      <Combobox.Trigger
        aria-label={`${label}: ${modelName(props)}`}
        title={value ?? undefined}
        className={`inline-flex min-w-0 items-center gap-2 rounded-control transition-colors data-[disabled]:opacity-50 ${compact ? 'h-7 px-2 text-quiet text-sm hover:bg-hover hover:text-ink' : 'h-[34px] w-full border border-line-strong bg-card px-3 text-left hover:border-line-hover hover:bg-hover'}`}
      >
        <span className="min-w-0 flex-1 truncate">{modelName(props)}</span>
        {!compact && <ChevronDownIcon className="text-quiet" />}
      </Combobox.Trigger>
      <Combobox.Portal>
        <Combobox.Positioner side={placement} align="start" sideOffset={8} className="z-50">
          <Combobox.Popup
            aria-label={label}
            finalFocus={props.finalFocus}
            className="floats flex max-h-[min(420px,var(--available-height))] w-80 flex-col rounded-box border border-line bg-card shadow-lifted outline-none"
          >
            <div className="flex items-center gap-2 border-line border-b px-3 text-quiet">
              <SearchIcon />
              <Combobox.Input
                aria-label="Search models"
                placeholder="Search models"
                className="h-9 min-w-0 flex-1 bg-transparent text-ink outline-none placeholder:text-hint"
                onKeyDown={event => {
                  // With a row marked, the combobox takes Enter itself, and choosing here as well
                  // would call `onChange` twice. This covers the moment when none is marked: the
                  // first result is taken, and without results Enter chooses nothing.
                  const nothingMarked = !event.currentTarget.getAttribute('aria-activedescendant')
                  if (event.key === 'Enter' && nothingMarked && results[0]) choose(results[0])
                }}
              />
            </div>
            <Combobox.Empty className="px-3 text-quiet not-empty:py-3">No models match.</Combobox.Empty>
            <Combobox.List className="min-h-0 flex-1 overflow-y-auto p-1 outline-none empty:hidden">
              {(model: ModelSummary) => (
                <Combobox.Item
                  key={`${model.id} ${model.handle}`}
                  value={model}
                  className="flex select-none items-center gap-2.5 rounded-control px-2 py-1.5 outline-none data-[highlighted]:bg-hover data-[highlighted]:not-hover:inset-ring-2 data-[highlighted]:not-hover:inset-ring-accent"
                >
                  <span className="min-w-0 flex-1">
                    <span className="flex items-baseline gap-2">
                      <span className="max-w-full shrink-0 truncate">{model.label}</span>
                      {model.source && <span className="truncate text-quiet text-sm">{model.source.label}</span>}
                    </span>
                    <span className="block truncate text-hint text-sm">{model.handle}</span>
                  </span>
                  <Combobox.ItemIndicator>
                    <CheckIcon className="text-accent" />
                  </Combobox.ItemIndicator>
                </Combobox.Item>
              )}
            </Combobox.List>
            {footer && <div className="border-line border-t p-1 empty:hidden">{footer(close)}</div>}
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  )
}

/**
 * An empty string counts as no choice, like null, and shows the placeholder.
 */
const modelName = ({ value, models, placeholder = 'Default model' }: ModelPickerProps) =>
  value ? modelLabel(value, models) : placeholder
