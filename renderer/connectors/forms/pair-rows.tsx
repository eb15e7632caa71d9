/*
 * Edits a list of name and value pairs that its parent owns. Nothing is kept here: each keystroke,
 * removal or addition builds a new array and hands it to `onChange`, and the rows change once the
 * parent passes it back.
 */
import { Field } from '../../ui/forms/field.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { CloseIcon } from '../../ui/icons.tsx'
import { TextLink } from '../../ui/text-link.tsx'
import type { Pair } from './server-draft.ts'

interface PairRowsProps {
  pairs: Pair[]
  onChange: (pairs: Pair[]) => void
  /**
   * Used for the numbered labels and, in lower case, for the link that adds a row.
   */
  keyLabel: string
  keyPlaceholder: string
}

/** Names with their values, which are taken for secrets. */
export function PairRows({ pairs, onChange, keyLabel, keyPlaceholder }: PairRowsProps) {
  // Rows are known by position, so the first two are "Header 1" and "Header 2". Removing the first
  // makes the second "Header 1".
  function rowOf(pair: Pair, index: number) {
    const label = `${keyLabel} ${index + 1}`
    const shared = { quietLabel: true, code: true, className: 'min-w-0 flex-1' }
    // `with` copies the array and replaces this one pair, so the parent's array is never changed
    // in place.
    const change = (typed: Partial<Pair>) => onChange(pairs.with(index, { ...pair, ...typed }))
    return (
      <div key={label} className="flex gap-2">
        <Field
          {...shared}
          label={label}
          placeholder={keyPlaceholder}
          value={pair.key}
          onChange={event => change({ key: event.target.value })}
        />
        <Field
          {...shared}
          label={`${label} value`}
          type="password"
          placeholder="Value"
          value={pair.value}
          onChange={event => change({ value: event.target.value })}
        />
        <IconButton label={`Remove ${label}`} onClick={() => onChange(pairs.toSpliced(index, 1))}>
          <CloseIcon />
        </IconButton>
      </div>
    )
  }
  return (
    <div className="flex flex-col gap-2">
      {pairs.map(rowOf)}
      <TextLink onClick={() => onChange([...pairs, { key: '', value: '' }])}>+ Add {keyLabel.toLowerCase()}</TextLink>
    </div>
  )
}
