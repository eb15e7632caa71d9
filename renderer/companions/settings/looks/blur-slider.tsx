/*
 * Lets the blur be dragged freely and reports a value once the slider has stood still for
 * `REST_MS`. Until the stored value changes with no report waiting, the local one is shown.
 */
import { useEffect, useRef, useState } from 'react'
import { MAX_BLUR } from '../../../ui/pictures/background.ts'

const REST_MS = 250

/** Tells only the values at which the slider comes to rest. */
export function BlurSlider({ stored, onRest }: { stored: number; onRest: (blur: number) => void }) {
  const [moved, setMoved] = useState<number | null>(null)
  // The timer is kept with the report it would make, so that unmounting can still send it.
  const waiting = useRef<{ timer: number; tell: () => void } | null>(null)
  const blur = moved ?? stored

  // biome-ignore lint/correctness/useExhaustiveDependencies: what is stored has changed, so it counts again
  useEffect(() => {
    // An answer to an earlier rest must not pull the slider back during a newer move.
    if (!waiting.current) setMoved(null)
  }, [stored])

  useEffect(
    () => () => {
      clearTimeout(waiting.current?.timer)
      // Leaving 100 ms after a move sends that value at once instead of losing it.
      waiting.current?.tell()
    },
    [],
  )

  function move(value: number) {
    setMoved(value)
    clearTimeout(waiting.current?.timer)
    const tell = () => {
      waiting.current = null
      onRest(value)
    }
    waiting.current = { timer: window.setTimeout(tell, REST_MS), tell }
  }

  return (
    <div className="flex flex-col gap-1.5">
      <div className="font-medium">Blur{blur > 0 && <span className="font-normal text-quiet"> · {blur} px</span>}</div>
      <div className="flex items-center gap-3 text-quiet text-sm">
        Sharp
        <input
          type="range"
          min={0}
          max={MAX_BLUR}
          step={1}
          aria-label="Blur the background"
          value={blur}
          onChange={event => move(event.currentTarget.valueAsNumber)}
          className="min-w-0 flex-1 accent-accent"
        />
        Blurred
      </div>
    </div>
  )
}
