/**
 * Draws a bar filled to `percent`, which callers must keep within 0 to 100, as nothing clamps it.
 */
export const ProgressBar = ({ label, percent }: { label: string; percent: number }) => (
  <div
    role="progressbar"
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={100}
    aria-valuenow={percent}
    className="h-1.5 overflow-hidden rounded-full bg-line"
  >
    <div className="h-full rounded-full bg-accent" style={{ width: `${percent}%` }} />
  </div>
)
