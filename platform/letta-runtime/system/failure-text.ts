import { DISK_FULL, isDiskFull } from '../../../ground/error-code.ts'
import { messageOf } from '../../../ground/message-of.ts'

/** What a failure says to a person. */
export const failureText = (error: unknown) => (isDiskFull(error) ? DISK_FULL : messageOf(error))
