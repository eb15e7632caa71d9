// What a sign-in program prints, and what of it the person needs: the link, the one-time code, the question.
import type { SignInState } from '../../bridge/events.ts'

const KEPT_LINES = 200
const SHOWN_LINES = 12
/** A line with a link and this little else is the bare link. */
const BARE_LINK_REST = 12

const TERMINAL_SEQUENCE = /\x1b\[[\d;?]*[ -/]*[@-~]/g
const URL_RE = /https?:\/\/[^\s"'<>]*/
const CODE_RE = /(?:enter|user)\s+code:?\s*([a-z\d]{3,}(?:-[a-z\d]{3,})*)(.*)/i

/** One line of a program's output without colours and other terminal sequences. */
export const cleanLine = (line: string) => line.replace(TERMINAL_SEQUENCE, '').trimEnd()

/** The last lines of several streams, in the order in which they began. */
export class OutputLines {
  #lines: { text: string }[] = []

  get lines(): string[] {
    return this.#lines.map(({ text }) => text)
  }

  /** Takes the pieces of one stream: a line counts at once, and the next piece completes it. */
  stream(): (piece: string) => void {
    let open: { text: string } | null = null
    return piece => {
      for (const [index, text] of piece.split('\n').entries()) {
        if (index > 0) open = null
        if (open) open.text += text
        else if (text) this.#lines.push((open = { text }))
      }
      this.#lines.splice(0, this.#lines.length - KEPT_LINES)
    }
  }
}

/** Of each thing the last that was printed. */
export function readSignInOutput(rawLines: string[]): Omit<SignInState, 'providerId'> {
  const lines = rawLines.map(cleanLine).filter(line => line.trim())
  const last = (find: (line: string) => string | null | undefined) =>
    lines.reduce<string | null>((found, line) => find(line) || found, null)
  return {
    url: last(line => URL_RE.exec(line)?.[0]),
    code: last(codeFrom),
    prompt: last(promptFrom),
    lines: lines.filter(line => !isBareLink(line)).slice(-SHOWN_LINES),
  }
}

const isBareLink = (line: string) => URL_RE.test(line) && line.replace(URL_RE, '').trim().length <= BARE_LINK_REST

/** "Enter code below to go on" has no code. */
function codeFrom(line: string): string | null {
  const [, code, rest] = CODE_RE.exec(line) ?? []
  const isCode = code && (/[\d-]/.test(code) || !/[\p{L}\p{N}]/u.test(rest!))
  return isCode ? code.toUpperCase() : null
}

function promptFrom(line: string): string | null {
  const question = /requires input:(.+)/i.exec(line)?.[1]
  if (question) return question.trim()
  return /paste .*(?:code|url)|enterprise url|\(blank for/i.test(line) ? line.trim() : null
}
