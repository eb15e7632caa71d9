/**
 * Draws a ring that fills clockwise from the top, as a single dash along a circle. `AROUND` is the
 * circumference for radius 6, about 37.7, so it must change together with `r`.
 */
const AROUND = 2 * Math.PI * 6

/** Shows how full something is; the number stands beside it. */
export function MeterRing({ fraction, size = 14 }: { fraction: number | null; size?: number }) {
  // Null counts as empty, and 1.2 as full.
  const share = Math.min(1, Math.max(0, fraction ?? 0))
  const colour = share > 0.85 ? 'text-bad' : share > 0.65 ? 'text-warn' : 'text-accent'
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      strokeWidth={2.5}
      aria-hidden
      className="-rotate-90"
    >
      <circle cx="8" cy="8" r="6" className="stroke-line-strong" />
      <circle
        cx="8"
        cy="8"
        r="6"
        stroke="currentColor"
        strokeLinecap="round"
        strokeDasharray={`${share * AROUND} ${AROUND}`}
        className={colour}
        opacity={share === 0 ? 0 : 1}
      />
    </svg>
  )
}
