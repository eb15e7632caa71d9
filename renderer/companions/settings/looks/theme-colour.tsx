/*
 * Offers the theme colour as a chip for none, a row of swatches and a free chooser, all reporting
 * to one `onChange`. The pressed state follows `accent` from the parent; only the free chooser
 * holds a colour of its own for a while.
 */
import { useEffect, useRef } from 'react'
import { Chip } from '../../../ui/chip.tsx'
import { Note } from '../../../ui/layout/prose.tsx'

/**
 * Lower case like the values a colour input gives, so a swatch also shows as pressed when its
 * colour came from the chooser.
 */
const SWATCHES = ['#8b5cf6', '#ec4899', '#e11d48', '#f59e0b', '#10b981', '#3b82f6', '#f97316', '#64748b']
/** Where the colour chooser begins while there is no colour. */
const FIRST_COLOUR = '#0f766e'

interface ThemeColourProps {
  name: string
  /**
   * Null means no colour of its own, and presses the first chip.
   */
  accent: string | null
  onChange: (accent: string | null) => void
}

export const ThemeColour = ({ name, accent, onChange }: ThemeColourProps) => (
  <div className="flex flex-col gap-2.5">
    <div>
      <div className="font-medium">Theme colour</div>
      <Note>The whole app takes on {name}'s colour while you're with them.</Note>
    </div>
    <div className="flex flex-wrap items-center gap-x-2.5 gap-y-2">
      <Chip pressed={accent === null} onClick={() => onChange(null)}>
        Tallowmere rust
      </Chip>
      {SWATCHES.map(colour => (
        <button
          key={colour}
          type="button"
          aria-label={`Colour ${colour}`}
          aria-pressed={accent === colour}
          onClick={() => onChange(colour)}
          style={{ background: colour }}
          className="size-[26px] rounded-full ring-ink ring-offset-2 ring-offset-page aria-pressed:ring-2"
        />
      ))}
      <AnyColour accent={accent} onChange={onChange} />
    </div>
  </div>
)

/** The chooser's colour is its own while the person moves about in it: an older answer would pull it back. */
function AnyColour({ accent, onChange }: { accent: string | null; onChange: (accent: string) => void }) {
  // The input is uncontrolled: after mounting, its stored colour is written through this ref.
  const chooser = useRef<HTMLInputElement>(null)
  const showStored = () => {
    if (chooser.current) chooser.current.value = accent ?? FIRST_COLOUR
  }
  // Runs after every render, having no dependency list, but leaves the input alone while it has
  // focus. Colours that arrive meanwhile are caught up on by `onBlur`.
  useEffect(() => {
    if (document.activeElement !== chooser.current) showStored()
  })
  return (
    <label className="flex items-center gap-2 text-sm">
      <input
        ref={chooser}
        type="color"
        aria-label="Theme colour"
        defaultValue={accent ?? FIRST_COLOUR}
        onChange={event => onChange(event.currentTarget.value)}
        onBlur={showStored}
        className="size-[26px] cursor-pointer rounded-full border border-line-strong bg-card p-0.5 [&::-webkit-color-swatch-wrapper]:p-0 [&::-webkit-color-swatch]:rounded-full [&::-webkit-color-swatch]:border-0"
      />
      Any colour
    </label>
  )
}
