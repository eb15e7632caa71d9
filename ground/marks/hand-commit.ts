// How a memory's history tells what the person changed in a companion's notes themselves: by its commit's message.
export const handCommit = (change: 'Edit' | 'Delete', path: string) => `${change} ${path} in Tallowmere`

export const isByHand = (message: string) => /^(?:Edit|Delete) .+ in Tallowmere$/.test(message)
