// Holds the ledger against what was found afterwards. A check that had nothing to look at hasn't passed.
import { answerTo, type Backup, type Entry, type Kind } from './ledger.ts'

/**
 * The evidence of one run, which checksOf only reads. The lists of marks must keep duplicates, or
 * nothing that came twice could be noticed.
 */
export interface Findings {
  entries: Entry[]
  /**
   * A name that was never counted is missing here and is read as 0.
   */
  counts: Map<string, number>
  faults: string[]
  /** Why the disk could not be filled. */
  diskRefusal: string | null
  /** Marks, each as often as it was found: in the messages to companions, in memories, at the bots, on the desktop. */
  inChats: string[]
  inMemory: string[]
  sentByBots: string[]
  notified: string[]
  /** The minute of each message of the schedule that fires every minute. */
  minutes: string[]
  backups: Backup[]
  /** By companion: the marks that came back from those backups. */
  restored: Map<string, string[]>
  /**
   * The two numbers show that the search had something to do: if either is 0, the check fails even
   * though nothing was found.
   */
  search: { secrets: number; files: number; found: string[] }
}

/**
 * A check has passed when `faults` is empty; `counted` is only text for the report.
 */
export interface Check {
  what: string
  counted: string
  faults: string[]
}

const NOTHING = 'Nothing of this happened, so nothing is shown.'

const timesIn = (found: string[], mark: string) => found.filter(other => other === mark).length
/**
 * The set gives one line per mark, however often it came: `a, a, a, b` yields only "a came 3
 * times."
 */
const twiceIn = (found: string[]) =>
  [...new Set(found)]
    .filter(mark => timesIn(found, mark) > 1)
    .map(mark => `${mark} came ${timesIn(found, mark)} times.`)

/**
 * Unless `needed` says otherwise, each count must be above 0, and one or more zeros add a single
 * NOTHING to the faults. So 3 queued and 0 allowed fails without any other fault. Checks for which
 * zero is a good result pass an empty `needed`.
 */
function check(what: string, counts: Record<string, number>, faults: string[], needed = Object.values(counts)): Check {
  const counted = Object.entries(counts).map(([name, count]) => `${count} ${name}`)
  return { what, counted: counted.join(', '), faults: needed.includes(0) ? [...faults, NOTHING] : faults }
}

/**
 * Compares what the ledger says was done with what was found. The small functions at the top work
 * on the same findings, and the order of the returned list is the order of the report.
 */
export function checksOf(findings: Findings): Check[] {
  const { entries, counts, inChats, inMemory, sentByBots, notified, minutes, backups, restored, search } = findings
  const times = (what: string) => counts.get(what) ?? 0
  const made = (kind: Kind) => entries.filter(entry => entry.kind === kind)
  const confirmed = (kind: Kind) => made(kind).filter(({ confirmedAt }) => confirmedAt)
  // Goes by the start of the mark, so no kind may be the beginning of another. Answers start
  // differently, as in `re-telegram-1`, and so don't count as messages.
  const ofKind = (kind: Kind, found: string[]) => found.filter(mark => mark.startsWith(kind))
  const missing = (wanted: Entry[], found: string[]) => wanted.filter(({ mark }) => !found.includes(mark))
  const lost = (wanted: Entry[], found: string[]) => missing(wanted, found).map(({ mark }) => `${mark} is lost.`)

  /** What was confirmed is there, and nothing twice. */
  function exactlyOnce(what: string, kind: Kind, all: string[], wanted = confirmed(kind)): Check {
    // Example: three were made, window-1 and window-2 are confirmed, and window-1, window-1 and
    // window-3 are found. The numbers are 3, 2, 1 and 3, and the faults say that window-2 is lost
    // and window-1 came 2 times. That the unconfirmed window-3 arrived is no fault.
    const found = ofKind(kind, all)
    const numbers = {
      made: made(kind).length,
      confirmed: wanted.length,
      'of those found': wanted.length - missing(wanted, found).length,
      'found in all': found.length,
    }
    return check(what, numbers, [...lost(wanted, found), ...twiceIn(found)])
  }

  // A mark that never came is no fault by itself: 3 set and 2 came passes. But at least one must
  // be confirmed and at least one must have come.
  function atMostOnce(what: string, kind: Kind, all: string[]): Check {
    const found = ofKind(kind, all)
    return check(what, { set: confirmed(kind).length, came: found.length }, twiceIn(found))
  }

  function throughBot(kind: Kind): Check {
    // An answer sent by the bot proves that the message arrived, so such a message is owed even if
    // its confirmation is absent.
    const isOwed = ({ confirmedAt, mark }: Entry) => confirmedAt || sentByBots.includes(answerTo(mark))
    return exactlyOnce(`messages in from ${kind}`, kind, inChats, made(kind).filter(isOwed))
  }

  // A window message without confirmation may have arrived or not. Those that didn't are grouped
  // by their excuse, which becomes a label such as "gone, killed". Only the group without a reason
  // counts as lost.
  const unconfirmed = made('window').filter(({ confirmedAt }) => !confirmedAt)
  const gone = missing(unconfirmed, inChats)
  const excuses = Map.groupBy(gone, ({ excuse }) => excuse ?? 'without a reason')
  // What some backup has to contain: entries of the same companion, confirmed strictly before that
  // backup began. Memory files are owed by each such backup, window messages only by one that
  // brings chats back. An entry without confirmation counts as infinitely late and is never owed.
  const inBackup = entries.filter(({ kind, agentId, confirmedAt = Number.POSITIVE_INFINITY }) =>
    backups
      .filter(backup => backup.agentId === agentId && confirmedAt < backup.began)
      .some(({ bringsChatsBack }) => kind === 'memory' || (kind === 'window' && bringsChatsBack)),
  )
  // Pooled over the companions for the search for losses. Duplicates are counted per companion
  // further down, so a mark that stands in two companions' copies isn't reported as doubled.
  const inCopies = [...restored.values()].flat()
  const kills = Object.fromEntries(
    ['application', 'runtime', 'gateway'].map(victim => [`of the ${victim}`, times(`kills of the ${victim}`)]),
  )

  // The lists of faults given here come on top of the NOTHING that `check` adds for zeros. A
  // refused disk therefore shows its reason, and also NOTHING if no filling was counted. "of them
  // never confirmed" and "seen on the spot" pass an empty `needed`, because zero is welcome there.
  return [
    check('kills', kills, []),
    check('full disk', { time: times('full disks') }, findings.diskRefusal ? [`No disk: ${findings.diskRefusal}`] : []),
    exactlyOnce('messages from the window', 'window', inChats),
    check(
      'of them never confirmed',
      {
        'in all': unconfirmed.length,
        'arrived all the same': unconfirmed.length - gone.length,
        ...Object.fromEntries([...excuses].map(([excuse, { length }]) => [`gone, ${excuse}`, length])),
      },
      lost(excuses.get('without a reason') ?? [], []),
      [],
    ),
    check('on the way', { queued: times('messages queued'), 'tool calls allowed': times('tool calls allowed') }, []),
    throughBot('telegram'),
    throughBot('discord'),
    check('messages out through the bots', { sent: sentByBots.length }, twiceIn(sentByBots)),
    atMostOnce('reminders on the desktop', 'reminder', notified),
    atMostOnce('reminders to companions', 'reminder', inChats),
    atMostOnce('prompts scheduled once', 'schedule', inChats),
    check('prompts scheduled every minute', { came: minutes.length }, twiceIn(minutes)),
    atMostOnce('check-ins', 'checkin', inChats),
    exactlyOnce('memory files', 'memory', inMemory),
    exactlyOnce('imported conversations', 'import', inMemory),
    check(
      'great changes',
      {
        'copies that took over': times('copies that took over'),
        'gave it back': times('companions that have their place back'),
        'stayed for good': times('copies that stayed'),
        'accounts met again': times('accounts met again'),
      },
      [],
    ),
    check('settings', { saved: confirmed('setting').length, 'read again': times('settings read again') }, []),
    check(
      'backups',
      {
        begun: times('backups begun'),
        done: times('backups done'),
        'waited for a reply': times('backups that waited for a reply'),
        'last ones restored': restored.size,
        'messages and memory files looked for in them': inBackup.length,
      },
      [
        ...lost(inBackup, inCopies),
        ...[...restored.values()].flatMap(marks => twiceIn(marks.filter(mark => !mark.startsWith(answerTo(''))))),
      ],
    ),
    check('processes', { 'watched to their end': times('processes watched') }, []),
    check('secrets', { 'looked for': search.secrets, 'files read': search.files }, search.found),
    check('seen on the spot', { faults: findings.faults.length }, findings.faults, []),
  ]
}

/**
 * Prints a line per check with its faults indented below, then a blank line and the raw counts.
 * The verdict depends on the checks alone.
 */
export function report(findings: Findings): { text: string; isSound: boolean } {
  const checks = checksOf(findings)
  const lines = checks.flatMap(({ what, counted, faults }) => [
    `${faults.length > 0 ? 'FAIL' : 'ok  '} ${what}: ${counted}`,
    ...faults.map(fault => `       ${fault}`),
  ])
  // Includes counts that no check asks for, such as the presses of Reconnect.
  const all = [...findings.counts].map(([what, count]) => `${what}: ${count}`)
  return { text: [...lines, '', all.join('; ')].join('\n'), isSound: checks.every(({ faults }) => faults.length === 0) }
}
