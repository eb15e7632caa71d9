// Installing a Codex of 150 MB from this computer: its time, its memory, and the window meanwhile.
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  cpSync,
  createReadStream,
  existsSync,
  globSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { Application } from '../../e2e/fixture/application.ts'
import { plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import { codexTriple } from '../../main/providers/image-setup/codex-release.ts'
import { packRelease } from '../../main/providers/image-setup/fixture/played-release.ts'
import { SYSTEM_PACKAGE_FOLDERS } from '../../main/providers/image-setup/image-programs.ts'
import { listenOnLoopback } from '../../platform/loopback.fixture.ts'
import type { Figure, Measure } from '../bench.ts'
import { root } from '../steps.ts'
import { median } from './opening.ts'

/**
 * Two packed releases, of 150 and 50 MB, are served from this computer. Each round installs the
 * large one in both ways and the small one in ours, every time in a fresh Node process, so that an
 * install's memory isn't mixed with that of an earlier one. After the rounds the large release is
 * installed once more through the window, from a copy of the build that knows its digest, while
 * the window counts its frames. Servers and folders are cleared away even after a failure.
 */
const ROUNDS = 3

type Release = Awaited<ReturnType<typeof serveRelease>>

export const measure: Measure = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bench-codex-'))
  const large = await serveRelease(join(folder, 'large'), 150)
  const small = await serveRelease(join(folder, 'small'), 50)
  // The script prints its result as JSON and must print nothing else. A failing exit code rejects
  // and ends the measurement. All installs go to the same target folder, so they may not overlap.
  async function install(how: 'ours' | 'plain', { url, digest }: Release): Promise<{ ms: number; megabytes: number }> {
    const script = fileURLToPath(new URL('../../main/providers/image-setup/fixture/timed-install.ts', import.meta.url))
    const { stdout } = await promisify(execFile)(process.execPath, [script, how, join(folder, 'codex'), url, digest])
    return JSON.parse(stdout)
  }
  try {
    const rounds = []
    for (let round = 0; round < ROUNDS; round++) {
      rounds.push({
        ours: await install('ours', large),
        plain: await install('plain', large),
        small: await install('ours', small),
      })
    }
    // The second figure carries megabytes in `ms`, as its unit says. Its goal means that memory
    // may hardly grow with the size: if the small install takes 100 MB, the one three times as
    // large may take 115.
    return [
      {
        what: 'Codex of 150 MB is installed',
        ms: median(rounds.map(({ ours }) => ours.ms)),
        reference: {
          what: 'fetched, hashed, listed and unpacked plainly',
          ms: median(rounds.map(({ plain }) => plain.ms)),
        },
        goal: { timesReference: 1.3 },
      },
      {
        what: 'the memory of that install',
        ms: median(rounds.map(({ ours }) => ours.megabytes)),
        unit: 'MB',
        reference: { what: 'of one of 50 MB', ms: median(rounds.map(({ small }) => small.megabytes)) },
        goal: { timesReference: 1.15 },
      },
      ...(await throughTheCard(large)),
    ]
  } finally {
    large.close()
    small.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function serveRelease(folder: string, megabytes: number) {
  // Random bytes can't be compressed, so the packed release stays about as large as its name says.
  const { path, digest, bytes } = packRelease(folder, { bulk: randomBytes(megabytes * 1e6) })
  const headers = { 'content-length': bytes.length }
  // The file is streamed anew for each request instead of being held in memory. writeHead gives
  // back the response, which is why it can be piped into directly.
  const served = await listenOnLoopback((_request, response) =>
    createReadStream(path).pipe(response.writeHead(200, headers)),
  )
  return { ...served, digest }
}

/** A copy of the build with the digest filled in, as a release has it: nothing outside a build can give one. */
function buildWith(digest: string): string {
  // The copy lies inside the repository, so packages imported by name are still looked for in the
  // node_modules above it.
  const folder = mkdtempSync(join(root, 'out', 'bench-'))
  cpSync(join(root, 'package.json'), join(folder, 'package.json'))
  for (const part of ['out/main', 'out/preload', 'out/renderer', 'build/patched-runtime'])
    cpSync(join(root, part), join(folder, part), { recursive: true })
  // The pattern finds the quoted word behind this computer's triple, in either kind of quotes, and
  // leaves the key alone: "a-b": `x` becomes "a-b": "digest". Files without it are written back as
  // they were.
  for (const file of globSync(join(folder, 'out/main/**/*.js'))) {
    writeFileSync(
      file,
      readFileSync(file, 'utf8').replace(new RegExp(`(?<="${codexTriple()}": ?)(["\`])\\w*\\1`), `"${digest}"`),
    )
  }
  return folder
}

async function throughTheCard({ url, digest }: Release): Promise<Figure[]> {
  // An empty list adds no figure, and the two from the rounds are still reported.
  if (SYSTEM_PACKAGE_FOLDERS.some(folder => existsSync(join(folder, '@openai/codex')))) {
    console.log("This computer has a Codex of its own, so the card offers no download and isn't measured.")
    return []
  }
  const build = buildWith(digest)
  const toLoopback = join(root, 'platform/letta-runtime/models/fixture/vendors-on-loopback.ts')
  // Node loads the module named by --import before the program's own code, so it is in place
  // before the application makes its first request.
  const env = { NODE_OPTIONS: `--import=${toLoopback}`, PLAYED_VENDORS: url }
  const application = new Application({ program: join(build, 'out/main/index.js'), env })
  try {
    // Without force this throws if the folder isn't there, so a changed fixture is noticed here.
    rmSync(application.imagePrograms.codexPackage, { recursive: true })
    plantCompanion(application)
    await application.start()
    const { page } = application
    for (const name of ['More', 'Connectors']) await page.getByRole('button', { name, exact: true }).click()
    await page.getByText('No connectors yet.').waitFor()
    const button = page.getByRole('button', { name: 'Set up image generation' })
    const { idle, downloading } = await button.evaluate(async (button: HTMLElement) => {
      // The length of a frame is the distance between two timestamps, and `goesOn` is asked before
      // each with the number counted so far. Timestamps of 0, 16, 33 and 83 give 50.
      async function longestFrame(goesOn: (frames: number) => boolean): Promise<number> {
        let longest = 0
        for (let frames = 0, before = await new Promise(requestAnimationFrame); goesOn(frames); frames++) {
          const now = await new Promise(requestAnimationFrame)
          longest = Math.max(longest, now - before)
          before = now
        }
        return longest
      }
      // Thirty frames pass unmeasured while the page settles. The 120 after them are the quiet
      // reference, about two seconds at 60 frames a second.
      await longestFrame(frames => frames < 30)
      const idle = await longestFrame(frames => frames < 120)
      const card = button.closest('section')!
      // Measuring begins before the click and isn't awaited until after it. It ends with an alert
      // too, or a failed install would be measured forever.
      const measured = longestFrame(
        () => !card.querySelector('[role=alert]') && !card.textContent.includes('Installed.'),
      )
      // This callback runs in the same frame that gives the measuring its first timestamp, so the
      // work of the click itself falls into the first measured frame.
      requestAnimationFrame(() => button.click())
      return { idle, downloading: await measured }
    })
    // Since an alert ends the measuring as well, this wait is what tells a finished install from a
    // failed one.
    await page.getByRole('button', { name: 'Connect ChatGPT' }).waitFor()
    return [
      {
        what: 'the longest frame of the card during that install',
        ms: downloading,
        reference: { what: 'while nothing happens', ms: idle },
        goal: { ms: 50 },
      },
    ]
  } finally {
    // The application runs from the copied build, so it has to end before the copy is deleted.
    await application.end()
    rmSync(build, { recursive: true, force: true })
  }
}
