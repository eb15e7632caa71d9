import { updateRequests } from './update.ts'

/** Every request that the window can make: a line for each family. */
export const requestSchemas = {
  ...updateRequests,
}

export type RequestName = keyof typeof requestSchemas
