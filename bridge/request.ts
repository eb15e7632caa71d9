import type { z } from 'zod'

type Rules = readonly z.ZodType[]

/** The arguments that a list of rules lets through; the last ones may be left out when their rules are optional. */
type ArgumentsOf<ArgumentRules extends Rules> = z.output<z.ZodTuple<ArgumentRules, null>>

interface Form {
  rules: Rules
  /** A rule over the whole list, asked once every argument has passed. */
  condition?: { holds(values: unknown[]): boolean; message: string }
}

type Checked = { values: unknown[] } | { issue: string | undefined }

/** One request of the window: which arguments it takes, and for the types only, what it gives back. */
class RequestSchema<Arguments extends unknown[], Result> {
  declare readonly arguments: Arguments
  declare readonly result: Result
  /** Changes nothing, so it never waits for a recovery, nor does a recovery wait for it. */
  readonly readOnly: boolean
  readonly #forms: readonly Form[]

  constructor(forms: readonly Form[], readOnly: boolean) {
    this.#forms = forms
    this.readOnly = readOnly
  }

  /** A further list of arguments that is accepted when the ones before it aren't. */
  or<const Others extends Rules>(...rules: Others): RequestSchema<Arguments | ArgumentsOf<Others>, Result> {
    return new RequestSchema([...this.#forms, { rules }], this.readOnly)
  }

  /** A rule over all arguments together. */
  where(holds: (values: Arguments) => boolean, message: string): RequestSchema<Arguments, Result> {
    const condition = { holds: holds as (values: unknown[]) => boolean, message }
    const forms = this.#forms.map(form => ({ ...form, condition }))
    return new RequestSchema(forms, this.readOnly)
  }

  /** The arguments as the handler gets them, in as many slots as arrived; fails with the first broken rule. */
  parse(name: string, args: readonly unknown[]): Arguments {
    const checked = this.#check(args)
    if ('values' in checked) return checked.values as Arguments
    const { issue } = checked
    if (!issue) throw new Error(`Invalid ${name} request.`)
    throw new Error(`Invalid ${name} request: ${issue}${issue.endsWith('.') ? '' : '.'}`)
  }

  #check(args: readonly unknown[]): Checked {
    let checked: Checked = { issue: undefined }
    for (const form of this.#forms) {
      checked = checkForm(form, args)
      if ('values' in checked) return checked
    }
    return this.#forms.length > 1 ? { issue: 'Invalid input' } : checked
  }
}

/** Begins the description of a request: `request<ConversationSummary>().with(chatId, title)`. */
export const request = <Result = void>() => described<Result>(false)

/** Begins the description of a request that only reads. */
export const read = <Result>() => described<Result>(true)

function described<Result>(readOnly: boolean) {
  return {
    with: <const ArgumentRules extends Rules>(...rules: ArgumentRules) =>
      new RequestSchema<ArgumentsOf<ArgumentRules>, Result>([{ rules }], readOnly),
  }
}

function checkForm({ rules, condition }: Form, args: readonly unknown[]): Checked {
  if (args.length > rules.length) return { issue: `Too many arguments: expected at most ${rules.length}` }
  const values: unknown[] = []
  for (const [position, rule] of rules.entries()) {
    const result = rule.safeParse(args[position])
    if (!result.success) return { issue: result.error.issues[0]?.message }
    if (position < args.length) values.push(result.data)
  }
  if (condition && !condition.holds(values)) return { issue: condition.message }
  return { values }
}

type Family = Record<string, { arguments: unknown[]; result: unknown }>

/**
 * What serves a family of requests: `{ … } satisfies Handlers<typeof chatRequests>`. Where all families come together,
 * the compiler names the requests that have none.
 */
export type Handlers<Requests extends Family> = {
  [Name in keyof Requests]?: (
    ...args: Requests[Name]['arguments']
  ) => Requests[Name]['result'] | Promise<Requests[Name]['result']>
}

/** The same family as the window calls it. */
export type Calls<Requests extends Family> = {
  [Name in keyof Requests]: (...args: Requests[Name]['arguments']) => Promise<Requests[Name]['result']>
}
