const FRONT = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)(?<=\n)---[ \t]*(?:\r?\n|$)/

/** What stands between two lines of dashes at the very start of a note or a skill, and the text below; null without them. */
export function splitFront(text: string): { block: string; body: string } | null {
  const match = FRONT.exec(text)
  return match && { block: match[1]!, body: text.slice(match[0].length).replace(/^(?:\r?\n)+/, '') }
}
