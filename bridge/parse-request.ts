import { type RequestName, requestSchemas } from './requests/index.ts'

export function isRequestName(value: unknown): value is RequestName {
  return typeof value === 'string' && Object.hasOwn(requestSchemas, value)
}

export const isReadOnly = (name: RequestName) => requestSchemas[name].readOnly

/** Brings the rules of all requests with it: the window takes only those of the family that it checks, to be there sooner. */
export const parseRequestArgs = <Name extends RequestName>(name: Name, args: readonly unknown[]) =>
  requestSchemas[name].parse(name, args) as (typeof requestSchemas)[Name]['arguments']
