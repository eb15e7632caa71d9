// Foreign text may repeat what was sent: a refusal quotes the request, a program prints its environment.
import { cutText } from '../../ground/cut-text.ts'

const REDACTED = '[redacted]'
const LONGEST_CLOUD_ERROR = 200
const LONGEST_FOREIGN_WORDS = 300
/** Anything shorter would also be found in ordinary words and numbers. */
const SHORTEST_SECRET = 6

const BEARER = /\bbearer\s+[\w.~+/=-]+/gi
/** What was left of a bearer token is no value: "token: Bearer …" keeps its scheme. */
const NAMED_VALUE = /((?:api[_-]?key|token|secret|password|cookie)["']?\s*[:=]\s*["']?)(?!Bearer \[)[^"',\s&}]+/gi
const PREFIXED_KEY = /\b(?:sk|pk|rk|ak|xai|gsk|key|pat)[-_][\w-]{8,}/g
const PASSWORD_IN_ADDRESS = /(:\/\/[^\s/:@]*:)[^\s/]+@/g
const LONG_WORD = /[\w-]{40,}/g

/** For a text of which everything else has to stay as it is. */
export function withoutKnownSecrets(text: string, known: Iterable<string | undefined>): string {
  const secrets = [...known].filter((secret): secret is string => (secret?.length ?? 0) >= SHORTEST_SECRET)
  let rest = text
  for (const secret of secrets.sort((a, b) => b.length - a.length)) rest = rest.replaceAll(secret, REDACTED)
  return rest
}

/**
 * The text without whatever looks like a secret, and without the `known` ones, which needn't look like any.
 * Cut the text afterwards: half a key is no longer recognised.
 */
export function withoutSecrets(text: string, known: Iterable<string | undefined> = []): string {
  return withoutKnownSecrets(text, known)
    .replace(PASSWORD_IN_ADDRESS, `$1${REDACTED}@`)
    .replace(BEARER, `Bearer ${REDACTED}`)
    .replace(NAMED_VALUE, `$1${REDACTED}`)
    .replace(PREFIXED_KEY, REDACTED)
    .replace(LONG_WORD, REDACTED)
}

/** As much of the account's refusal as may be shown. */
export const redactCloudError = (text: string, known?: Iterable<string | undefined>): string =>
  cutText(withoutSecrets(text, known), LONGEST_CLOUD_ERROR)

/** As much of another program's or service's words as may stand in a failure. */
export const foreignWords = (text: string, known?: Iterable<string | undefined>): string =>
  cutText(withoutSecrets(text, known), LONGEST_FOREIGN_WORDS)
