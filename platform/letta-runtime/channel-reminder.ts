/** Stands above each message that the gateway passes on. */
export const REMINDER =
  'The sender reads only what you send with the MessageChannel tool. Your ordinary text stays here.'
