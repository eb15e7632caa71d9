// Lives in a profile with everything on while its processes are killed at random and its disk fills once, and then looks
// whether anything was lost, came twice or was left behind: `npm run soak`, or `npm run soak -- MINUTES SEED`. With a
// third number the kills come about every so many seconds. The seed fixes the choices, not the moments that they meet.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from './build.ts'
import { soak } from './soak/soak.ts'
import { report } from './soak/verdict.ts'

const [minutes = 15, seed = Date.now() % 100_000, killEvery = 20] = process.argv.slice(2).map(Number)
if (![minutes, seed + 1, killEvery].every(number => number > 0)) {
  console.error('Usage: npm run soak -- [minutes] [seed] [seconds between kills]')
  process.exit(2)
}
if (process.platform !== 'linux') {
  console.error('The soak needs Linux.')
  process.exit(2)
}
if (!build()) process.exit(1)

const folder = mkdtempSync(join(tmpdir(), 'soak-'))
console.log(`Living in it for ${minutes} minutes, with seed ${seed}. The ledger is ${join(folder, 'ledger.jsonl')}.`)
const { text, isSound } = report(await soak({ folder, minutes, seed, killEvery }))
console.log(text)
if (isSound) rmSync(folder, { recursive: true })
else console.log(`The ledger and the application's log stay in ${folder}.`)
process.exit(isSound ? 0 : 1)
