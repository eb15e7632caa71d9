/** Stands above each message that the gateway passes on. */
export const REMINDER =
  'The sender reads only what you send with the MessageChannel tool. Your ordinary text stays here.'

/** Said once to a companion that has answered somebody there with ordinary text alone. */
export const NOT_SENT =
  '<system-reminder>The sender hasn’t read this: it stays here. If it’s meant for them, send it with the MessageChannel tool now. Otherwise end your turn.</system-reminder>'

/** Ends the result of a send that failed on its way: some of it has reached people. */
export const SENT_IN_PART = 'pieces had been sent; don’t repeat them.'
