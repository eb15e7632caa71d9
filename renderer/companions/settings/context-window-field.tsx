/*
 * Offers the context window as a row of preset sizes plus a box for a size of one's own, and warns
 * when the value is above the model's listed size. The parent holds the value in tokens; chips and
 * box report to the same `onChange`. The box works in thousands and keeps its own text until Enter
 * or blur applies it.
 */
import { useEffect, useId, useState } from 'react'
import { Chip } from '../../ui/chip.tsx'
import { Note } from '../../ui/layout/prose.tsx'

const CONTEXT_PRESETS = [16_000, 32_000, 64_000, 128_000, 200_000, 272_000, 400_000, 1_000_000]
const LEAST = 4000
const MOST = 10_000_000

interface ContextWindowFieldProps {
  /** In tokens. */
  value: number | null
  /** What the chosen model is listed with. */
  max: number | null
  onChange: (tokens: number) => void
}

export function ContextWindowField({ value, max, onChange }: ContextWindowFieldProps) {
  const id = useId()
  // The Set keeps a listed size that equals a preset from appearing twice, and the comparison is
  // needed because a plain sort orders numbers as text. A max of 300000 lands between 272000 and
  // 400000; null or 0 adds no chip.
  const choices = [...new Set([...CONTEXT_PRESETS, ...(max ? [max] : [])])].sort((a, b) => a - b)
  return (
    <fieldset aria-labelledby={id} className="flex min-w-0 flex-col gap-2">
      <span id={id} className="font-medium">
        Context window
      </span>
      <div className="flex flex-wrap gap-1.5">
        {choices.map(tokens => (
          <Chip key={tokens} pressed={tokens === value} onClick={() => onChange(tokens)}>
            {formatTokens(tokens)}
            {tokens === max && ' (listed)'}
          </Chip>
        ))}
        <CustomSize value={value} choices={choices} onChange={onChange} />
      </div>
      {max !== null && value !== null && value > max && (
        <p role="status" className="text-sm text-warn leading-normal">
          Above this model's listed size ({formatTokens(max)}). Some providers allow it; others refuse it or cut it
          back.
        </p>
      )}
      <Note>
        How much of the conversation the agent holds at once{value !== null && ` (now ${formatTokens(value)} tokens)`}.
        Bigger remembers more of the chat directly but costs more and is slower; smaller compacts older messages sooner.
        Nothing is lost: the agent can still look up earlier messages.
      </Note>
    </fieldset>
  )
}

interface CustomSizeProps {
  value: number | null
  choices: number[]
  onChange: (tokens: number) => void
}

/** Takes whole thousands; empty while one of the choices is in force. */
function CustomSize({ value, choices, onChange }: CustomSizeProps) {
  // A null value is not custom, so the box starts empty then as well.
  const isCustom = value !== null && !choices.includes(value)
  const [typed, setTyped] = useState(isCustom ? String(Math.round(value! / 1000)) : '')

  // Empties the box when a chip takes over from a custom size. It depends on `isCustom` alone, so
  // typing while a chip is in force isn't wiped at each key.
  useEffect(() => {
    if (!isCustom) setTyped('')
  }, [isCustom])

  function apply() {
    const thousands = Math.round(Number(typed))
    // An empty box, text that is no number and anything that rounds to 0 end here, leaving the
    // value as it was.
    if (!thousands) return
    // Typed 3 becomes 4000 tokens, 45.6 becomes 46000 and 20000 stops at 10000000.
    const tokens = Math.min(MOST, Math.max(LEAST, thousands * 1000))
    // Shows what was really applied: 3 turns into 4, while 128 empties the box because its chip is
    // pressed instead. The effect above can't do the latter when a chip was in force before, as
    // `isCustom` then stays false.
    setTyped(choices.includes(tokens) ? '' : String(tokens / 1000))
    onChange(tokens)
  }

  return (
    <label
      className={`flex h-[30px] items-center gap-1.5 rounded-full border px-3 text-sm focus-within:border-accent ${isCustom ? 'border-accent' : 'border-line-strong'}`}
    >
      Custom
      <input
        type="number"
        min={LEAST / 1000}
        aria-label="Custom context window in thousands of tokens"
        placeholder="—"
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onBlur={apply}
        onKeyDown={event => {
          if (event.key !== 'Enter') return
          // Keeps Enter from also submitting a form around this field.
          event.preventDefault()
          apply()
        }}
        className="w-16 bg-transparent text-right outline-none placeholder:text-hint"
      />
      k
    </label>
  )
}

/** 1M, 1.5M, 272k: a count of tokens in few characters. */
export const formatTokens = (tokens: number) =>
  tokens >= 1_000_000 ? `${tokens / 1_000_000}M` : `${Math.round(tokens / 1000)}k`
