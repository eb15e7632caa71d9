import { buildValues } from '../../bridge/build-values.ts'

type TextValue = {
  [Name in keyof typeof buildValues]: (typeof buildValues)[Name] extends string ? Name : never
}[keyof typeof buildValues]

const variableOf = (name: TextValue) => `TALLOWMERE_${name.replace(/[A-Z]/g, '_$&').toUpperCase()}`

/** A value of this build, or the empty text when it has none. */
export function buildValue(name: TextValue, environment: NodeJS.ProcessEnv = process.env): string {
  return environment[variableOf(name)]?.trim() || buildValues[name]
}

/** `what` names the value in the refusal: "the address of Letta's sign-in". */
export function requiredBuildValue(name: TextValue, what: string, environment?: NodeJS.ProcessEnv): string {
  const value = buildValue(name, environment)
  if (!value) throw new Error(`This build of Tallowmere doesn't know ${what}. Set ${variableOf(name)} to give it.`)
  return value
}
