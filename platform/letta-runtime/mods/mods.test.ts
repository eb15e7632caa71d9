import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { Mods } from './mods.ts'

function modsOf(files: Record<string, string>) {
  const folder = join(temporaryFolder(), 'mods')
  mkdirSync(folder)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  const problems = () =>
    JSON.parse(readFileSync(join(folder, 'diagnostics', 'latest.json'), 'utf8')).report.diagnostics.map(
      ({ mod, message }: { mod: { id: string }; message: string }) => `${mod.id}: ${message}`,
    )
  return { mods: new Mods(folder, false, () => folder), problems }
}

test('a mod that waits for ever holds up neither the others nor a call', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const never = 'new Promise(() => {})'
  const { mods, problems } = modsOf({
    'first.js': `export default () => ${never}`,
    'second.js': `export default mod => {
      mod.permission(() => ${never})
      mod.on('turn.start', () => ${never})
      mod.on('turn.start', event => { globalThis.heard = event.agentId })
    }`,
  })
  const late = async <Result>(work: Promise<Result>) => {
    await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0))
    const end = setInterval(() => vi.advanceTimersByTime(1000), 20)
    return work.finally(() => clearInterval(end))
  }
  expect(await late(mods.load())).toEqual({ mods: 2, problems: 1 })
  expect(problems()).toEqual(['first: It took longer than ten seconds.'])
  expect(await late(mods.permission('agent-1', 'Bash', {}))).toBe('ask')
  await mods.tell('agent-1', 'turn.start', {})
  await vi.waitFor(() => expect(globalThis).toMatchObject({ heard: 'agent-1' }))
})

test('a tool needs a name that providers take, and nothing else', async () => {
  const { mods, problems } = modsOf({
    'dice.js': `export default mod => {
      mod.tool({ name: 'roll the dice!', run: () => '4' })
      mod.tool({ name: 'roll_dice', run: () => '4' })
    }`,
  })
  await mods.load()
  expect(await mods.tools('agent-1')).toMatchObject([
    { name: 'roll_dice', description: '', parameters: { type: 'object' } },
  ])
  expect(problems()).toEqual(['dice: The name of a tool has at most 64 letters, digits, underscores and hyphens.'])
})
