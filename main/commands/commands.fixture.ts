// Commands on a real runtime that has a few mods, with a clock on which minutes pass in moments.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { withRoad } from '../chat/road.fixture.ts'
import { backendFixture } from '../companions/backend.fixture.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { createCommands } from './create-commands.ts'

/**
 * Once written to dice.mjs this text is a module of its own, so it has to import what it needs
 * itself. The doubled backslash leaves \n in the file, which that module then reads as a line
 * break.
 */
const MODS = `
import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
export default mod => {
  mod.command({ id: 'roll', description: 'Rolls dice', args: '[sides]', run: ({ args }) => 'Rolled a ' + args })
  // Ends as soon as there is a file of this name.
  mod.command({ id: 'wait', async run({ args }) { while (!existsSync(args)) await wait(5); return 'Waited.' } })
  mod.command({ id: 'tell', run: ({ args }) => ({ prompt: args.replaceAll('; ', '\\n') }) })
  mod.command({ id: 'break', run() { throw new Error('It broke.') } })
}`

/**
 * Passed time is multiplied and waits are divided by the same number, so the two agree: with 100,
 * a wait of 60,000 ms ends after 600 ms, while now() has moved on by about 60,000.
 */
export const quickClock = (times: number): Clock => {
  const start = Date.now()
  return {
    now: () => start + (Date.now() - start) * times,
    after: (ms, action) => systemClock.after(ms / times, action),
  }
}

export async function commandsFixture(clock: Clock = systemClock, stored = {}) {
  const backend = await backendFixture('local', { clock, stored })
  const fixture = withRoad(backend)
  const modsFolder = join(fixture.program.effectiveRuntimeHome(), '.letta', 'mods')
  mkdirSync(modsFolder, { recursive: true })
  writeFileSync(join(modsFolder, 'dice.mjs'), MODS)
  const { commands, modImports, forLowerRooms } = createCommands(fixture)
  // The callbacks exist only once createCommands has had the fixture's road, so they are handed
  // over last.
  fixture.serve(forLowerRooms)
  return { ...fixture, newChat: backend.newChat, modsFolder, commands, modImports }
}
