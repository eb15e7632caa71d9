/** Windows opens a device by these, whatever follows the first dot. */
export const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i

/** The name, or one like it that every system can hold: only such a file gets to any other computer and into a backup. */
export const portableName = (name: string) =>
  name
    // Mostly the end of a question.
    .replace(/(?<=.)["*:<>?|\\\0-\x1f]+(?=\.\w+$)/, '')
    .replace(/["*:<>?|\\\0-\x1f]+/g, '-')
    .replace(/(?<=[^. ])[. ]+$/, '')
    .replace(DEVICE_NAME, '$&-')
