// What the application writes to a companion by itself isn't the person's word. A fork, a copy and another computer of the
// account have nothing but the text to know it by, so a line of it says so.
import { MAY_STAY_QUIET } from './schedule-message.ts'

export const REMINDER_MARK = 'TALLOWMERE_CALENDAR_REMINDER'
export const CHECK_IN_MARK = '[Tallowmere intentions controller — automated input, NOT a message authored by the human]'

/** A chat that the person has exported, and attaches to a message of theirs, has such lines further down. */
const FIRST_LINES = 4

export function isAutomaticNote(text: string): boolean {
  const lines = text.split(/\r?\n/, FIRST_LINES)
  return [REMINDER_MARK, CHECK_IN_MARK].includes(lines[0]!) || lines.some(line => line.endsWith(MAY_STAY_QUIET))
}
