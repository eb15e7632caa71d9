import { useTranscriptLook } from '../messages/message-look.ts'
import { timestampLabels, transcriptDayLabel } from './transcript-dates.ts'

interface DaySeparatorProps {
  /** As YYYY-MM-DD. */
  day: string
  now: number
  timeZone: string
}

export const DaySeparator = ({ day, now, timeZone }: DaySeparatorProps) => (
  <div className="flex items-center gap-3 py-2 text-hint text-xs">
    <span aria-hidden className="h-px flex-1 bg-line" />
    <time dateTime={day}>{transcriptDayLabel(day, now, timeZone)}</time>
    <span aria-hidden className="h-px flex-1 bg-line" />
  </div>
)

/** Shows when the pointer or the keyboard is on its message; then, for the keyboard, to the second. */
export function TranscriptTimestamp({ date }: { date?: string }) {
  const { timeZone } = useTranscriptLook()
  const labels = timestampLabels(date, timeZone)
  // A reply gets its time a little later, and nothing moves then.
  if (!labels) return <div className="mt-0.5 h-4" />
  return (
    <time
      dateTime={labels.dateTime}
      title={labels.precise}
      // Not among the words that are copied from a chat.
      className="mt-0.5 block h-4 select-none text-hint text-xs opacity-0 transition-opacity group-hover/message:opacity-100 group-focus-visible/message:opacity-100 group-has-focus-visible/message:opacity-100"
    >
      <span aria-hidden className="group-focus-visible/message:hidden group-has-focus-visible/message:hidden">
        {labels.short}
      </span>
      <span aria-hidden className="hidden group-focus-visible/message:inline group-has-focus-visible/message:inline">
        {labels.precise}
      </span>
      <span className="sr-only">{labels.precise}</span>
    </time>
  )
}
