/** The version of the runtime that this one does the work of. Clients switch what they offer by it. */
export const VERSION = '0.34.36'
