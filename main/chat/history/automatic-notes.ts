// What the application writes to a companion by itself isn't the person's word. A fork, a copy and another computer of the
// account have nothing but the text to know it by, so a line of it says so.
import { MAY_STAY_QUIET } from '../../../ground/schedule-message.ts'
import { isReminderNote } from '../../schedules/reminders/reminder-wording.ts'

export const CHECK_IN_MARK = '[Tallowmere intentions controller — automated input, NOT a message authored by the human]'

export const isAutomaticNote = (text: string) =>
  isReminderNote(text) || text.split(/\r?\n/, 1)[0] === CHECK_IN_MARK || text.includes(MAY_STAY_QUIET)
