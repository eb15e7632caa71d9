// The argument rules that many requests share. Tests run in the order in which a rule names them.
import { z } from 'zod'

/** A text of at most `limit` UTF-16 code units, kept as it is. */
export const text = (limit: number) => z.string().max(limit)

/** A text without the white space around it; what is left has this length. */
export const trimmed = (least: number, most: number) => z.string().trim().min(least).max(most)

export const bool = z.boolean()
export const whole = (least: number, most: number) => z.int().min(least).max(most)

/** Of a companion, a chat, a tool, a receipt and so on. */
const identifier = () => trimmed(1, 200)
export const id = identifier()
export const agentId = identifier()
export const chatId = identifier()

/** A list whose elements are tested before their number is. */
export const listOf = <Rule extends z.ZodType>(rule: Rule, most: number, least = 0) =>
  z.array(rule).check(({ value: input, issues }) => {
    const limits = { origin: 'array', inclusive: true, input } as const
    if (input.length > most) issues.push({ ...limits, code: 'too_big', maximum: most })
    if (input.length < least) issues.push({ ...limits, code: 'too_small', minimum: least })
  })

/** Whether a relative path climbs with "..". */
export const climbs = (path: string) => path.split(/[\\/]/).includes('..')

const minutes = z.regexes.datetime({ precision: -1, offset: true })
const seconds = z.regexes.datetime({ offset: true })

/** Date and time with their zone; the seconds may be missing. */
export const instant = z
  .string()
  .refine(value => minutes.test(value) || seconds.test(value), 'Expected a date and time with a zone')
