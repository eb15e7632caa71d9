/** Stands above each message that the gateway passes on. */
export const REMINDER =
  'The sender reads only what you send with the MessageChannel tool. Your ordinary text stays here.'

/** Said once to a companion that somebody there waits for, and that has only spoken in its own chat. */
export const NOT_SENT =
  '<system-reminder>Your last words haven’t been sent: your ordinary text stays here. If they’re meant for somebody on Telegram or Discord, send them with the MessageChannel tool now. Otherwise answer only “Nothing to send.”</system-reminder>'

/** It keeps silent on purpose; many a model adds why. */
export const staysSilent = (text: string) => /(?:^|[.!?\n])[^.!?\n]{0,20}\bnothing (?:\w+ )?to send\b/i.test(text)

/** It says nothing but that. */
export const saysNothing = (text: string) => /^\W*nothing to send\W*$/i.test(text)

/** For people whose message waits for something else. */
export const PUT_OFF = 'Your message has arrived. The answer has to wait a little.'

/** With this the runtime refuses a message for now, and the gateway asks again. */
export const BUSY_ELSEWHERE = 'The companion is at work in this chat on another computer.'

/** For people who would wait for the rest. */
export const STOPPED = '(I got stuck and stopped here, so something may be missing. Write again if you still need it.)'

/** Ends the result of a send that failed on its way: some of it has reached people. */
export const SENT_IN_PART = 'pieces had been sent; don’t repeat them.'
