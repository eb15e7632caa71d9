/** The runtime's own model is there for a first taste. It never counts as a model that the person has connected. */
export const BUILT_IN_PROVIDER = 'built-in'

export const isBuiltInModel = (handle: string) => handle.startsWith(`${BUILT_IN_PROVIDER}/`)
