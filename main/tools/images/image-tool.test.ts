/*
 * Calls the image tool as a companion's reply would, with played programs in the place of Codex
 * and Grok. Each test builds a studio, which joins settings, a manual clock and a pictures folder
 * through `createImageMaking`, steers the programs with `play`, and compares the answers as plain
 * text. `runs()` has a record of each program start, so its length shows how many pictures were
 * paid for. A test that holds a program waits with `begun` before it moves the clock or changes
 * the play.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, onTestFinished, test } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import type { Play } from '../../providers/image-setup/fixture/played-program.ts'
import { playedComputer } from '../../providers/image-setup/fixture/played-programs.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { createImageMaking } from './create-image-making.ts'

const REUSED = 'This image was already made for this request; no new image was generated.\n'
const NOT_FOUND = 'Failed: The image tool finished, but no new image could be found.'
/**
 * The `m` flag finds the path on the second line too, when the answer starts with the reuse
 * notice. A failed answer has no match, so this throws and the test fails there.
 */
const pathIn = (answer: string) => /^Image saved as: (.*)$/m.exec(answer)![1]!

async function studio(imageEngine = 'codex') {
  // These three variables are set so that the Grok test can show that none of them reaches the
  // program.
  const played = await playedComputer({ XAI_API_KEY: 'x', TALLOWMERE_GIF_API_KEY: 'x', LETTA_APP_SERVER_TOKEN: 'x' })
  const { settings } = settingsFixture({ imageEngine })
  const clock = new ManualClock()
  const pictures = join(played.home, 'Pictures')
  const notices: string[] = []
  const room = createImageMaking(
    { settings, imageComputer: played.computer, showNotification: ({ title }) => notices.push(title) },
    { clock, picturesFolder: () => pictures },
  )
  async function quit(): Promise<void> {
    // Cancelling comes first, so that the close that is awaited next has no held program to wait
    // for.
    room.atQuit.cancel[0]!()
    await room.atQuit.close[0]!()
  }
  // Registered before any program can start, so a test that fails halfway still ends the ones it
  // holds.
  onTestFinished(quit)
  // With images turned off the list is empty and this gives undefined, in spite of the `!`; the
  // Codex test relies on that.
  const toolOf = (isLive = () => true) => room.imageTool.toolsFor({ agentId: 'a', conversationId: 'c', isLive })[0]!
  async function ask(prompt: unknown, tool = toolOf()): Promise<string> {
    const { content, isError } = await tool.execute('call', { prompt })
    return `${isError ? 'Failed: ' : ''}${(content[0] as { text: string }).text}`
  }
  // A program starts some time after `ask` is called, so the count is polled instead of read once.
  const begun = (count: number) => expect.poll(() => played.runs().length).toBe(count)
  return { ...played, ...room, settings, clock, pictures, notices, toolOf, ask, begun, quit }
}

test('Codex makes a picture with a model that the account has', async () => {
  const { ask, installCodex, write, env, runs, pictures, imageEngineStatus, settings, toolOf } = await studio()
  expect(await ask('  ')).toBe('Failed: Describe the image to make.')
  expect(await ask('A fox')).toMatch(/^Failed: ChatGPT images aren't set up yet\./)
  installCodex()
  // Only `best` is both listed and given a priority: `hidden` has a lower number but isn't listed,
  // and `plain` is listed without one. So `best` is expected after `-m`.
  const models = [
    { slug: 'plain', visibility: 'list' },
    { slug: 'hidden', priority: 0 },
    { slug: 'best', visibility: 'list', priority: 1 },
  ]
  write(join(env.CODEX_HOME, 'models_cache.json'), JSON.stringify({ models }))
  // `gone` isn't among the models, so another has to be chosen. The first line is there to be
  // mistaken for the model: if `plain` were read from it, no `-m` would be passed, as the second
  // run below shows.
  write(join(env.CODEX_HOME, 'config.toml'), 'model_provider = "plain"\n model = "gone"')
  write(join(env.CODEX_HOME, 'auth.json'), '{"OPENAI_API_KEY":"k"}')
  expect(imageEngineStatus().codex).toEqual({ installed: true, signedIn: true })

  // The prompt looks like an option. It has to arrive after `--`, trimmed but with its quotes, so
  // that the program takes it as text.
  const path = pathIn(await ask(' --help "a fox" '))
  expect(path.slice(pictures.length)).toMatch(/^\/image-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.png$/)
  expect(PNG.sync.read(readFileSync(path)).width).toBe(384)
  const [{ args, cwd }] = runs() as [ReturnType<typeof runs>[0]]
  expect(args.join(' ').replaceAll(cwd, 'DIR')).toBe(
    'exec -m best --skip-git-repo-check --sandbox workspace-write --add-dir DIR -o DIR/result.txt -- Use image_gen.imagegen to generate one image of: --help "a fox"\nSave the PNG to DIR/result.png and report its path.',
  )
  expect(existsSync(cwd)).toBe(false)
  write(join(env.CODEX_HOME, 'config.toml'), 'model="plain"')
  await ask('A hare')
  expect(runs()[1]!.args).not.toContain('-m')

  // This tool is taken while images are on. The setting is read at each call, so even a tool
  // handed out earlier refuses once they are off.
  const held = toolOf()
  settings.updateSettings({ imageEngine: 'off' })
  expect(toolOf()).toBeUndefined()
  expect(await ask('A fox', held)).toMatch(/^Failed: Image generation is turned off/)
})

test("Grok makes one with the person's sign-in, and its picture is found among its own", async () => {
  const { ask, installGrok, signInGrok, play, runs } = await studio('grok')
  expect(await ask('A fox')).toMatch(/^Failed: Grok isn't installed\./)
  installGrok()
  expect(await ask('A fox')).toMatch(/^Failed: Grok isn't signed in\. Open a terminal and run: ".*grok" login$/)
  signInGrok()
  play({ picture: 'own' })
  expect(await ask('A fox')).toMatch(/Z\.png$/)
  const [{ args, cwd, env }] = runs() as [ReturnType<typeof runs>[0]]
  expect(args.join(' ')).toBe(
    `-p Use image_gen to generate one image of: A fox\nReport its path. --cwd ${cwd} --output-format json --always-approve --max-turns 4`,
  )
  // The filter would also catch the three variables that the studio sets; only the one added for
  // the run may remain.
  expect(Object.keys(env).filter(name => /KEY|TOKEN|GROK/.test(name))).toEqual(['GROK_IMAGE_GEN_HARNESS'])
})

test('a picture outlives its reply, and is paid for once', async () => {
  const { ask, toolOf, installCodex, play, begun, runs, notices, clock } = await studio()
  installCodex()
  play({ held: true })
  const ended = toolOf(() => false)
  // Prompts are cut at 4000 characters, so the endings `a` and `b` fall away and both requests are
  // for the same picture. The second waits for the first and gets its path with the reuse notice.
  const long = 'x'.repeat(4000)
  const [first, waiting, other] = [ask(`${long}a`, ended), ask(`${long}b`, ended), ask('Another', ended)]
  // The first program must have started under the held play before `play({})` lets it finish;
  // otherwise the requests might not overlap.
  await begun(1)
  play({})
  const saved = await first
  expect(await waiting).toBe(REUSED + saved)
  expect(await ask(long)).toBe(REUSED + saved)
  rmSync(pathIn(await other))
  // Four requests led to two runs. Both pictures were made for a reply that had ended, hence one
  // notification for each.
  expect([runs().length, notices]).toEqual([2, ['Your image is ready', 'Your image is ready']])

  // Delivered, deleted, and forgotten.
  expect(await ask(long)).toMatch(/^Image saved/)
  // The earlier picture for this prompt was deleted above, so a new one is made. It's again for an
  // ended reply, which leaves it waiting to be collected.
  expect(await ask('Another', ended)).toMatch(/^Image saved/)
  // One millisecond more than 30 minutes. Without this step the next request would get the waiting
  // picture; with it there are 2 + 3 = 5 runs.
  clock.advance(1_800_001)
  expect(await ask('Another')).toMatch(/^Image saved/)
  expect(runs()).toHaveLength(5)
})

test("a run without a picture of its own fails, and doesn't take the one before it", async () => {
  const { ask, installCodex, play, pictures } = await studio()
  installCodex({ native: true })
  const answerTo = (how: Play) => {
    play(how)
    return ask('A fox')
  }
  expect(await answerTo({ picture: 'both' })).toMatch(/^Image saved/)
  // The picture of the successful run is still in the folder each time, and must not be passed off
  // as the result of these runs.
  for (const picture of ['none', 'empty', 'link'] as const) expect(await answerTo({ picture })).toBe(NOT_FOUND)
  // Of the four lines, the last three are joined with spaces, and the token after `Bearer` is
  // blanked out before the text reaches the answer.
  expect(await answerTo({ fails: 'one\ntwo\nBearer abc.def\nno credit\n' })).toBe(
    'Failed: The image tool stopped with an error (code 1). two Bearer [redacted] no credit',
  )
  expect(readdirSync(pictures)).toHaveLength(1)
})

test('no picture is paid for that could not be saved', async () => {
  const { ask, installCodex, write, pictures, runs } = await studio()
  installCodex()
  // A plain file at this path makes creating the folder fail with EEXIST. That no run is recorded
  // shows that the folder is prepared before a program is started.
  write(pictures, 'A file in the place of the folder')
  expect([await ask('A fox'), runs()]).toEqual([expect.stringMatching(/^Failed: EEXIST/), []])
})

test('a silent program is stopped after five minutes, and the quit ends the running one and starts no other', async () => {
  const { ask, installCodex, play, begun, runs, clock, quit, atQuit } = await studio()
  installCodex()
  play({ held: true, stubborn: true })
  // Three different prompts, so none can reuse another's picture. They run one at a time: `Two`
  // starts only after `One` has been stopped.
  const [slow, running, waiting] = [ask('One'), ask('Two'), ask('Three')]
  await begun(1)
  clock.advance(300_000)
  expect(await slow).toBe('Failed: Making the image took too long (over 5 minutes).')
  // The quit has to meet one running program and one waiting request, so the second start is
  // awaited first.
  await begun(2)
  await quit()
  expect([await running, await waiting]).toEqual(Array(2).fill('Failed: Tallowmere is closing, so no image was made.'))
  // A run can have several processes, and none of them may outlive the quit.
  const pids = runs().flatMap(run => run.pids)
  expect((await listProcesses()).filter(({ pid }) => pids.includes(pid))).toEqual([])
  expect(runs().map(({ cwd }) => existsSync(cwd))).toEqual([false, false])

  // After a cancelled quit, requests are taken again, and the earlier failure of the same prompt
  // doesn't stand in the way.
  atQuit.reopen[0]!()
  play({})
  expect(await ask('Two')).toMatch(/^Image saved/)
})
