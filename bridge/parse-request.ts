import { type RequestName, requestSchemas } from './requests/index.ts'

export function isRequestName(value: unknown): value is RequestName {
  return typeof value === 'string' && Object.hasOwn(requestSchemas, value)
}

/** The arguments as the handler gets them, in as many slots as arrived; fails with the first broken rule. */
export function parseRequestArgs<Name extends RequestName>(
  name: Name,
  args: readonly unknown[],
): (typeof requestSchemas)[Name]['arguments'] {
  const checked = requestSchemas[name].check(args)
  if ('values' in checked) return checked.values as (typeof requestSchemas)[Name]['arguments']
  const { issue } = checked
  if (!issue) throw new Error(`Invalid ${name} request.`)
  throw new Error(`Invalid ${name} request: ${issue}${issue.endsWith('.') ? '' : '.'}`)
}
