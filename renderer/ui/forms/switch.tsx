/*
 * Draws a line of text with an on/off control whose state stays with the caller: `checked` comes
 * in, a flip goes out through `onChange`, and the thumb moves once the new value is passed back.
 */
import { Switch as Base } from '@base-ui/react/switch'
import { type ReactNode, useId } from 'react'

interface SwitchProps {
  label: ReactNode
  hint?: ReactNode
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
}

/** A line with its switch at the end; what it says applies at once. */
export function Switch({ label, hint, checked, onChange, disabled }: SwitchProps) {
  // The hint's id is built from this one. Without a hint `aria-describedby` stays unset, so it
  // never points at an element that isn't there.
  const id = useId()
  return (
    <div className="flex items-start gap-4 py-2">
      <div className="min-w-0 flex-1">
        <div id={id} className="font-medium">
          {label}
        </div>
        {hint && (
          <div id={`${id}-hint`} className="mt-0.5 text-quiet text-sm leading-normal">
            {hint}
          </div>
        )}
      </div>
      <Base.Root
        aria-labelledby={id}
        aria-describedby={hint ? `${id}-hint` : undefined}
        checked={checked}
        onCheckedChange={onChange}
        disabled={disabled}
        className="h-[22px] w-[38px] shrink-0 cursor-pointer rounded-full bg-line-strong p-0.5 transition-colors data-[checked]:bg-accent data-[disabled]:opacity-50"
      >
        <Base.Thumb className="block size-[18px] rounded-full bg-card transition-transform data-[checked]:translate-x-4" />
      </Base.Root>
    </div>
  )
}
