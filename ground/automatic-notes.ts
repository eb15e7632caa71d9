// What the application writes to a companion by itself isn't the person's word. A fork, a copy and another computer of the
// account have nothing but the text to know it by, so a line of it says so.
import { MAY_STAY_QUIET } from './schedule-message.ts'

export const REMINDER_MARK = 'TALLOWMERE_CALENDAR_REMINDER'
export const CHECK_IN_MARK = '[Tallowmere intentions controller — automated input, NOT a message authored by the human]'

export const isAutomaticNote = (text: string) =>
  [REMINDER_MARK, CHECK_IN_MARK].includes(text.split(/\r?\n/, 1)[0]!) || text.includes(MAY_STAY_QUIET)
