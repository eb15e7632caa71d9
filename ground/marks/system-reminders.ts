import { withinElements } from './within-elements.ts'

/** What was really said: the runtime puts reminders for the companion into messages. */
export const withoutReminders = (text: string) =>
  withinElements(text, '</system-reminder>', closed =>
    closed.replace(/<system-reminder>[\s\S]*?<\/system-reminder>\s*/g, ''),
  )
