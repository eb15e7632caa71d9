import { Checkbox as Base } from '@base-ui/react/checkbox'
import type { ReactNode, Ref } from 'react'
import { CheckIcon } from '../icons.tsx'

interface CheckboxProps {
  label: ReactNode
  /** The label is read out but not shown: what is ticked is plain to see. */
  quietLabel?: boolean
  checked: boolean
  /** Stands for several things of which only some are ticked. */
  indeterminate?: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  tabIndex?: number
  ref?: Ref<HTMLElement>
}

/** Ticks one thing among several; for a setting that applies at once there is the switch. */
export const Checkbox = ({
  label,
  quietLabel,
  checked,
  indeterminate,
  onChange,
  disabled,
  tabIndex = 0,
  ref,
}: CheckboxProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the box inside is the control
  <label className="relative flex select-none items-start gap-2">
    <Base.Root
      ref={ref}
      checked={checked}
      indeterminate={indeterminate}
      disabled={disabled}
      tabIndex={tabIndex}
      onCheckedChange={onChange}
      className="my-[calc(0.5lh-8px)] grid size-4 shrink-0 place-items-center rounded-[4px] border border-line-hover bg-card text-on-accent data-[checked]:border-accent data-[checked]:bg-accent data-[disabled]:opacity-50"
    >
      <Base.Indicator>
        {indeterminate ? (
          <span className="block h-0.5 w-2 rounded-full bg-accent" />
        ) : (
          <CheckIcon size={12} strokeWidth={3} />
        )}
      </Base.Indicator>
    </Base.Root>
    <span className={quietLabel ? 'sr-only' : ''}>{label}</span>
  </label>
)
