/** An attribute of each message whose sender the person neither allowed nor approved. */
export const STRANGER = { sender_known: 'no' }

export const isFromStranger = (text: string) => /<channel-notification [^<>]*\bsender_known="no"/.test(text)
