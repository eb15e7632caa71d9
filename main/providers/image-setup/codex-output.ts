// What Codex prints about its sign-in, and what of it the person needs.
import { buildValues } from '../../../bridge/build-values.ts'
import type { ImageConnectStatus } from '../../../bridge/requests/images.ts'
import { foreignWords } from '../../system/without-secrets.ts'
import { cleanLine } from '../sign-in-output.ts'
import { isOfficialUrl } from './codex-release.ts'

export type CodexSignIn = Pick<ImageConnectStatus['codex'], 'signedIn' | 'authMode' | 'detail'>

export const LOGIN_STARTS = 'Starting the ChatGPT sign-in…'

const KEPT_LINES = 200
const LONGEST_LINE = 4000

/**
 * The phrases are looked for in a line made lower case, so they must be lower case themselves. The
 * first match wins.
 */
const KNOWN_SIGN_INS = [
  ['logged in using chatgpt', 'Signed in with ChatGPT', 'chatgpt'],
  ['logged in using an api key', 'Signed in with an OpenAI API key', 'api-key'],
  ['logged in using personal access token', 'Signed in with a personal access token', 'other'],
  ['logged in using workload identity', 'Signed in with a workload identity', 'other'],
  ['logged in using amazon bedrock', 'Signed in with Amazon Bedrock', 'other'],
] as const

const KNOWN_FAILURES = [
  [
    'device code login is not enabled',
    "Device-code sign-in is switched off for this account. Turn on device code login in ChatGPT's settings (Settings → Security), or use “Sign in with a browser” instead.",
  ],
  ['device auth timed out', 'The one-time code expired before it was entered. Start the sign-in again.'],
  ['chatgpt login is disabled', "This ChatGPT workspace doesn't allow signing Codex in with a ChatGPT account."],
  ['api key login is disabled', "This workspace doesn't allow API-key sign-in for Codex."],
] as const

const LOGIN_HOSTS = buildValues.chatgptSignInHosts
const URL_RE = /https?:\/\/[^\s"'<>]+/g
/**
 * The first group is the possible code, the second what follows it on the line; labelledCode needs
 * both to tell a code from an ordinary word.
 */
const LABELLED_CODE = /one-time code\b[^a-z\d]*([a-z\d]{4,}(?:-[a-z\d]{3,})*)(.*)/i
const BARE_CODE = /^[A-Z\d]{4,8}(?:-[A-Z\d]{3,8})+$/

/**
 * Anything but exit code 0 means not signed in, whatever was printed; null does too. "Not logged
 * in" also contains "logged in", so the line found is checked for that beginning. An unknown way
 * of signing in still counts as signed in, with the mode 'other'.
 */
export function readCodexStatus(output: string, exitCode: number | null): CodexSignIn {
  const lines = output.split('\n').map(line => cleanLine(line).trim().toLowerCase())
  const line = lines.find(line => line.includes('logged in'))
  if (exitCode !== 0 || !line || line.startsWith('not logged in')) {
    return { signedIn: false, authMode: null, detail: 'Not signed in' }
  }
  const [, detail = "Signed in, in a way Tallowmere doesn't recognise", authMode = 'other'] =
    KNOWN_SIGN_INS.find(([phrase]) => line.includes(phrase)) ?? []
  return { signedIn: true, authMode, detail }
}

/** The last lines of both streams, with the line that each is still writing. */
export class LoginOutput {
  #lines: string[] = []
  readonly #unfinished = { stdout: '', stderr: '' }

  get lines(): string[] {
    return [...this.#lines, ...Object.values(this.#unfinished).filter(Boolean)]
  }

  /**
   * A piece may end in the middle of a line, so its last part waits for the next piece of the same
   * stream. Once that part is longer than LONGEST_LINE, its beginning is kept as a line and the
   * remainder dropped: of 10,000 characters, 4000 stay and the next piece starts afresh.
   */
  add(piece: string, stream: 'stdout' | 'stderr'): void {
    const lines = (this.#unfinished[stream] + piece).split(/\r?\n/)
    const rest = lines.pop()!
    const isEndless = rest.length > LONGEST_LINE
    if (isEndless) this.#lines.push(rest.slice(0, LONGEST_LINE))
    this.#unfinished[stream] = isEndless ? '' : rest
    this.#lines = this.#lines.concat(lines).slice(-KEPT_LINES)
  }
}

/**
 * Reads the whole output anew on each call and keeps no state. For the address, the code and the
 * error, a later line replaces an earlier one, and a line without any changes nothing. An error
 * takes the place of the progress message even when `succeeded` is true.
 */
export function readCodexLogin(rawLines: string[]) {
  const lines = rawLines.map(cleanLine).filter(line => line.trim())
  let url: string | null = null
  let code: string | null = null
  let error: string | null = null
  for (const line of lines) {
    const links = (line.match(URL_RE) ?? []).map(link => link.replace(/(?<![).,;])[).,;]+$/, ''))
    url = links.findLast(isOfficialLoginUrl) ?? url
    // A code without its label looks like many other words in capitals, so it counts only once an
    // official address has been seen.
    code = labelledCode(line) ?? (url && BARE_CODE.test(line.trim()) ? line.trim() : code)
    error = friendlyError(line) ?? error
  }
  const succeeded = lines.some(line => /successfully logged in/i.test(line))
  const waits = lines.some(line => /starting local login server|finish signing in via your browser/i.test(line))

  function progress(): string {
    if (succeeded) return 'Signed in.'
    if (code) return 'Open the page, sign in, then type the code shown here.'
    if (url) return 'Finish signing in to ChatGPT in your browser.'
    return waits ? 'Waiting for your browser…' : LOGIN_STARTS
  }
  return { url, code, message: error ?? progress(), succeeded, error }
}

const isOfficialLoginUrl = (address: string) => isOfficialUrl(address, LOGIN_HOSTS)

/** "one-time code (expires in 15 minutes)" has none. */
function labelledCode(line: string): string | null {
  // After "one-time code (expires in 15 minutes)" the first group is "expires": no digit or
  // hyphen, and more words follow, so it is no code. "wxyz." has no digit either, but only a full
  // stop follows, so it gives WXYZ.
  const [, code, rest] = LABELLED_CODE.exec(line) ?? []
  const isCode = code && (/[\d-]/.test(code) || !/[\p{L}\p{N}]/u.test(rest!))
  return isCode ? code.toUpperCase() : null
}

function friendlyError(line: string): string | null {
  const known = KNOWN_FAILURES.find(([phrase]) => line.toLowerCase().includes(phrase))
  if (known) return known[1]
  if (/error logging in with device code/i.test(line)) {
    const reason = line.replace(/^.*?error logging in with device code:\s*/i, '')
    return `Codex couldn't start the sign-in. ${foreignWords(reason)}`.trim()
  }
  // An "error:" with nothing after it gives null, so that readCodexLogin keeps the error it
  // already has.
  return foreignWords(/^error:(.*)/i.exec(line)?.[1]?.trim() ?? '') || null
}
