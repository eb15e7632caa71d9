// Prints a table of measured times, each beside a reference from the same run: `npm run bench`, or only some of the files
// in `bench/` by their names: `npm run bench -- opening`. A further row is a further file there, or a line in one.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from './build.ts'

export interface Figure {
  what: string
  /** An amount of something else when there is a `unit`. */
  ms: number
  unit?: string
  /** What the same computer needs at the same time for something comparable. */
  reference: { what: string; ms: number }
  goal?: { timesReference: number } | { ms: number }
}

/** A file in `bench/` exports one as `measure`. */
export type Measure = () => Promise<Figure[]>

const folder = join(import.meta.dirname, 'bench')

function rowOf({ what, ms, unit = 'ms', reference, goal }: Figure) {
  const amount = (value: number) => `${value < 1000 ? value.toPrecision(3) : Math.round(value)} ${unit}`
  const times = ms / reference.ms
  const limit = goal && ('ms' in goal ? goal.ms : goal.timesReference * reference.ms)
  const wanted = goal && ('ms' in goal ? `at most ${amount(goal.ms)}` : `at most ${goal.timesReference} times`)
  return {
    what,
    measured: amount(ms),
    reference: `${amount(reference.ms)} (${reference.what})`,
    times: times.toPrecision(3),
    goal: wanted ?? '',
    reached: limit === undefined ? '' : ms <= limit ? 'yes' : 'NO',
  }
}

if (!build()) process.exit(1)
const wanted = process.argv.slice(2)
const rows: ReturnType<typeof rowOf>[] = []
for (const file of readdirSync(folder).sort()) {
  const name = file.replace(/\.ts$/, '')
  if (wanted.length > 0 && !wanted.includes(name)) continue
  const { measure } = (await import(pathToFileURL(join(folder, file)).href)) as { measure: Measure }
  console.log(`Measuring ${name} …`)
  rows.push(...(await measure()).map(rowOf))
}
console.table(rows)
