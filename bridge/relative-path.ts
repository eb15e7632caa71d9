/** Whether a link's address names a file from the working folder on: it has no scheme, but may end with a line's number. */
export const isRelativePath = (address: string) =>
  /^[^#?/\\]/.test(address) && (!/^[a-z][a-z\d+.-]*:/i.test(address) || isNameWithLine(address))

/** "notes.md:12" looks like an address with the scheme "notes.md". */
export const isNameWithLine = (address: string) => /^[^:/?#]+\.\w+:\d+(?:[:-]\d+)?$/.test(address)
