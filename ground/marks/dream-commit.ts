// How a memory's history tells a dream from other changes: by the beginning of its commit's message.
export const DREAM_PREFIX = 'merge(reflection): '

// Git takes the space away where nothing follows it.
const DREAM = /^merge\(reflection\):\s*/i

export const isDream = (message: string) => DREAM.test(message)

export const withoutDreamPrefix = (message: string) => message.replace(DREAM, '')
