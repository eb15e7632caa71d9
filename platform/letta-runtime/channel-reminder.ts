/** Stands above each message that the gateway passes on. */
export const REMINDER =
  'The sender reads only what you send with the MessageChannel tool. Your ordinary text stays here.'

/** Ends the result of a send that failed on its way: some of it has reached people. */
export const SENT_IN_PART = 'pieces had been sent; don’t repeat them.'
