// The argument rules that many requests share.
import { z } from 'zod'

export const id = z.string().trim().min(1).max(200)
export const agentId = id
export const chatId = id

/** A text of at most `limit` UTF-16 code units, kept as it is. */
export const text = (limit: number) => z.string().max(limit)
