// Calls of tools as small models write them into their text: as JSON, with Python's quotes and words, as Python itself, or
// between marks of their own.

export interface WrittenCall {
  name: string
  input: Record<string, unknown>
}

/**
 * Commas count as blanks, so a missing or trailing one does no harm: `[1 2,]` reads as 1 and 2.
 * Like the other patterns with `y`, it matches only at `lastIndex`, which `take` sets.
 */
const BLANK = /[\s,;]*/y
/**
 * The text is in the first group for double quotes and in the second for single ones. A backslash
 * takes the next sign with it, so an escaped quote doesn't end the string.
 */
const STRING = /"([^"\\]*(?:\\[\s\S][^"\\]*)*)"|'([^'\\]*(?:\\[\s\S][^'\\]*)*)'/y
const NUMBER = /-?\d+(?:\.\d+)?(?:e[+-]?\d+)?/iy
const NAME = /[a-z_][\w.-]*/iy
/** What the models of Mistral and OpenAI write between a name and its arguments. */
const BEFORE_INPUT = /(?:\[CALL_ID\]\w+)?(?:\[ARGS\])?(?:[^{]{0,80}<\|message\|>)?\s*(?=\{)/y
/**
 * Without its closing tag a call runs to the end of the text.
 */
const FUNCTION = /<function=([\w.-]+)>([\s\S]*?)(?:<\/function>|$)/y
/**
 * One line break on either side of the value belongs to the tags and is dropped; others stay.
 */
const PARAMETER =
  /<(?:parameter=|arg_key>)([\w.-]+)(?:<\/arg_key>\s*<arg_value)?>\n?([\s\S]*?)\n?<\/(?:parameter|arg_value)>/g
/** GLM's own form. */
const PARAMETERS = /\s*(?:<arg_key>[\s\S]*?<\/arg_value>\s*)+/y

const WORDS: Record<string, unknown> = { true: true, True: true, false: false, False: false, null: null, None: null }
const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', '\n': '' }

/**
 * A class, so that `callOf` can tell a call that was already recognised from a plain record that
 * still has to be searched for a name.
 */
class Called implements WrittenCall {
  readonly name: string
  readonly input: Record<string, unknown>

  constructor(name: string, input: Record<string, unknown>) {
    this.name = name
    this.input = input
  }
}

/** The calls of a text that holds nothing else; fails when it does. */
export function callsIn(text: string): WrittenCall[] {
  // `flat` makes a list of calls and calls written one after another come out the same.
  const calls = new Reader(text).all().flat().map(callOf)
  if (calls.length === 0) throw new Error('There is no call.')
  return calls
}

function callOf(value: unknown): WrittenCall {
  if (value instanceof Called) return value
  // In `{"function": {"name": "Read", "arguments": {}}}` the name is itself a record, and `callOf`
  // goes into it. If it is a string, it is the name.
  const { function: called, tool, name = called ?? tool, ...rest } = recordOf(value)
  if (typeof name === 'object') return callOf(name)
  const given = rest.arguments ?? rest.parameters ?? rest.args ?? rest.input
  // Arguments may be JSON within a string, which is read once more. With none at all, `recordOf`
  // throws.
  const input = typeof given === 'string' ? new Reader(given).all()[0] : given
  if (typeof name !== 'string' || name === '') throw new Error('It has no name.')
  return { name, input: recordOf(input) }
}

function recordOf(value: unknown): Record<string, unknown> {
  if (typeof value === 'object' && value && !Array.isArray(value)) return value as Record<string, unknown>
  throw new Error('It is no record.')
}

export const unescaped = (written: string) =>
  written.replace(/\\(?:u([\da-f]{4})|([\s\S]))/gi, (all, code, sign) => {
    // An escape that isn't known keeps its backslash: `\d+` stays `\d+`, while `\"` becomes a
    // quote.
    if (code) return String.fromCharCode(Number.parseInt(code, 16))
    // Of patterns and Windows paths they often forget to double it.
    return ESCAPES[sign] ?? (/["'\\/]/.test(sign) ? sign : all)
  })

class Reader {
  private readonly text: string
  private at = 0

  constructor(text: string) {
    this.text = text
  }

  all(): unknown[] {
    return this.until('', () => this.value())
  }

  /** Items up to the closing sign, or to the end of the text. */
  private until<Item>(close: string, item: () => Item): Item[] {
    const items: Item[] = []
    // Each item moves `at` on or throws, so the loop ends. If the closing sign never comes,
    // reading an item at the end of the text throws.
    for (;;) {
      this.take(BLANK)
      if (close ? this.text[this.at] === close : this.at === this.text.length) break
      items.push(item())
    }
    this.at += close.length
    return items
  }

  private value(): unknown {
    this.take(BLANK)
    if (this.skip('{')) return this.record('}', ':')
    if (this.skip('[')) return this.until(']', () => this.value())
    const string = this.string()
    if (string !== undefined) return string
    const number = this.take(NUMBER)
    if (number) return Number(number[0])
    const tagged = this.take(FUNCTION)
    if (tagged) return new Called(tagged[1]!, inputIn(tagged[2]!))
    // From here on a name decides by what follows it: `Read(limit=3)`, `Read{"limit": 3}` or tags
    // make a call. Only a name with nothing of the kind behind it can be a word such as `True`.
    const name = this.name()
    if (this.skip('(')) return new Called(name, this.record(')', '='))
    if (this.take(BEFORE_INPUT) && this.skip('{')) return new Called(name, this.record('}', ':'))
    const parameters = this.take(PARAMETERS)
    if (parameters) return new Called(name, inputIn(parameters[0]))
    // `hasOwn` keeps names such as `constructor` from being found on the prototype.
    if (Object.hasOwn(WORDS, name)) return WORDS[name]
    throw new Error(`${name} is no value.`)
  }

  private record(close: string, between: string): Record<string, unknown> {
    const entries = this.until(close, () => {
      // Keys may go without quotes, as Python's named arguments do. Of a key given twice the last
      // value stays.
      const key = this.string() ?? this.name()
      this.take(BLANK)
      if (!this.skip(between)) throw new Error(`${key} has no value.`)
      return [key, this.value()] as const
    })
    return Object.fromEntries(entries)
  }

  private name(): string {
    const found = this.take(NAME)
    if (!found) throw new Error('Something else stands there.')
    return found[0]
  }

  private string(): string | undefined {
    const found = this.take(STRING)
    // An empty string is a value too, so only `undefined` means that no string stands here.
    const written = found?.[1] ?? found?.[2]
    return written === undefined ? undefined : unescaped(written)
  }

  private skip(sign: string): boolean {
    const isThere = this.text[this.at] === sign
    if (isThere) this.at++
    return isThere
  }

  private take(pattern: RegExp): RegExpExecArray | null {
    // The patterns are shared by all readers, also one within another, so the position is set anew
    // before each use. Without a match `at` stays, and the next form can be tried.
    pattern.lastIndex = this.at
    const found = pattern.exec(this.text)
    if (found) this.at = pattern.lastIndex
    return found
  }
}

/** Between tags of the parameters' names, or as a record. */
function inputIn(written: string): Record<string, unknown> {
  const parameters = [...written.matchAll(PARAMETER)].map(([, name, value]) => [name!, value!] as const)
  // Tags count only if nothing else is left beside them. A call with nothing inside gets an empty
  // record here.
  if (written.replace(PARAMETER, '').trim() === '') return Object.fromEntries(parameters)
  return recordOf(new Reader(written).all()[0])
}
