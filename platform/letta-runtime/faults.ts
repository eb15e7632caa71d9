// Failures on demand, for the tests of clients. LETTA_FAULTS holds rules, one a line or after ";":
//
//   sync slow 6000             the reply comes 6 s late          agent_list refuse No disk     success false with this error
//   agent_create silent        no reply; the work is done        agent_list refuse-output No   the same text in "output"
//   sync drop                  the socket is cut instead         agent_list refuse-bare        neither
//   sync no-queue              no queue frame before the reply   list_memory cut               cut after the first chunk
//   agent_create never         no reply, and nothing is done     x answer {"a":1}           this reply, and nothing is done
//   server_info protocol 2     another protocol version
//   start silent               no readiness line                 start exit 3                  ends while it starts
//   start exit-after 500 1     ends half a second later          stop ignore                   a polite signal does nothing
//
// "*2" at a rule's end makes it work twice and no more. With BUILT_IN_SCRIPTS=1 the request `set_faults` {`rules`}
// replaces the rules of a running server.
interface Rule {
  on: string
  kind: string
  rest: string
  left: number
}

export class Faults {
  private rules: Rule[] = []

  constructor(text = '') {
    this.set(text)
  }

  set(text: string): void {
    this.rules = text
      .split(/[;\n]/)
      .map(rule => /^\s*(\S+)\s+(\S+)\s*(.*?)\s*(?:\*(\d+))?\s*$/.exec(rule))
      .filter(match => match !== null)
      .map(([, on, kind, rest, left]) => ({ on: on!, kind: kind!, rest: rest!, left: Number(left ?? Infinity) }))
  }

  /** The rest of the rule when there is one that still works. */
  take(on: string, kind: string): string | undefined {
    const rule = this.rules.find(rule => rule.on === on && rule.kind === kind && rule.left > 0)
    if (rule) rule.left--
    return rule?.rest
  }
}
