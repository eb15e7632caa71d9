/**
 * Whether a name in a memory has an ending of its own. Any other gets ".md", without which nobody would find the note:
 * "node.js" and "Dr. Brown" are names of notes.
 */
export const hasOwnEnding = (path: string) =>
  /\.(?:md|txt|json|ya?ml|csv|png|jpe?g|gif|webp|svg)$/i.test(path) || /^(?:skills|mods)\//.test(path)
