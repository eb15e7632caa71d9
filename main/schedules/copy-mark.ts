// A handover knows the copy of a schedule again by a mark at the end of its name, which nobody else needs to see.
const SEPARATOR = ' · '
const MARK = /(?:^| · )(Recovery [0-9a-f-]{36}\/\S+)$/

export const markedName = (name: string, mark: string) => (name ? `${name}${SEPARATOR}${mark}` : mark)

export const markOf = (name: unknown) => (typeof name === 'string' ? MARK.exec(name)?.[1] : undefined)

export const withoutMark = (name: string) => name.replace(MARK, '')
