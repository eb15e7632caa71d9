// A large export in the running application: its preview, its import, and a reply afterwards.
import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { appendFileSync, globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Application } from '../../e2e/fixture/application.ts'
import { chatGptConversation, MAY_3 } from '../../main/memory/history-import/fixture/exports.ts'
import { localMemoryDir } from '../../main/memory/memory-folder.ts'
import type { Figure, Measure } from '../bench.ts'
import { askInWindow } from './answer.ts'
import { median } from './opening.ts'

const CONVERSATIONS = 5000
const MESSAGES = 24
const PREVIEWS = 3
/** A preview ends the thread of the one before, and what that leaves is cleared away eight seconds later. */
const AFTERMATH_MS = 10_000
const REPLIES = 15

export const measure: Measure = async () => {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  try {
    const file = writeExport(join(application.folder, 'conversations.json'))
    await application.start()
    const [agentId, without] = [await newCompanion(application), await newCompanion(application)]
    const { token, figures } = await previews(application, agentId, file)
    return [...figures, await localImport(application, agentId, token), await replies(application, agentId, without)]
  } finally {
    await application.end()
  }
}

const newCompanion = ({ page }: Application) =>
  page.evaluate(async () => (await bridge.createAgent({ name: 'Wren' })).id)

/** About 200 MB over three years: short prompts, long replies, and what ChatGPT notes beside each message. */
function writeExport(file: string): string {
  const words = 'the a garden weather bread boat letter friend plan Sunday might because however café — “quite”'.split(
    ' ',
  )
  let seed = 1
  const word = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % 23 === 0 ? `${seed % 9973}.\n\n` : words[seed % words.length]
  }
  for (let number = 0; number < CONVERSATIONS; number++) {
    const texts = Array.from({ length: MESSAGES }, (_, at) => Array.from({ length: at % 2 ? 220 : 30 }, word).join(' '))
    const create_time = MAY_3 + number * 19_000
    const conversation = chatGptConversation(hash('md5', `${number}`), `Talk ${number}`, texts, { create_time })
    for (const [name, node] of Object.entries(conversation.mapping)) {
      const ids = Array.from({ length: 13 }, (_, at) => [`field_${at}`, hash('sha1', `${number} ${name} ${at}`)])
      Object.assign(node as object, { metadata: Object.fromEntries(ids) })
    }
    appendFileSync(file, `${number === 0 ? '[' : ','}${JSON.stringify(conversation)}`)
  }
  appendFileSync(file, ']')
  return file
}

async function previews(application: Application, agentId: string, file: string) {
  const rounds: Awaited<ReturnType<typeof preview>>[] = []
  const bare: number[] = []
  for (let round = 0; round < PREVIEWS; round++) {
    bare.push(
      timed(() => {
        const bytes = readFileSync(file)
        hash('sha256', bytes)
        JSON.parse(bytes.toString())
      }),
    )
    rounds.push(await preview(application, agentId, file, round === PREVIEWS - 1 ? AFTERMATH_MS : 0))
  }
  const reference = { what: 'reading, hashing and JSON.parse alone', ms: median(bare) }
  const figures: Figure[] = [
    {
      what: `the preview of an export of ${Math.round(statSync(file).size / 1e6)} MB`,
      ms: median(rounds.map(({ ms }) => ms)),
      reference,
      goal: { timesReference: 2 },
    },
    {
      what: "the main process's slowest answer meanwhile",
      ms: Math.max(...rounds.map(({ slowest }) => slowest)),
      reference,
      goal: { ms: 100 },
    },
  ]
  return { token: rounds.at(-1)!.token, figures }
}

/** The page keeps asking for something small while it waits, and for at least `watchMs`. */
async function preview({ page, controls }: Application, agentId: string, file: string, watchMs: number) {
  await controls.send({ command: 'answer', paths: [file] })
  return page.evaluate(
    async ({ agentId, watchMs }) => {
      const began = performance.now()
      let ms = 0
      let slowest = 0
      const chosen = bridge.chooseHistoryImport(agentId).finally(() => {
        ms = performance.now() - began
      })
      while (ms === 0 || performance.now() - began < watchMs) {
        const asked = performance.now()
        await bridge.getUpdateReady()
        slowest = Math.max(slowest, performance.now() - asked)
        await new Promise(resolve => setTimeout(resolve, 5))
      }
      return { ms, slowest, token: (await chosen)!.token }
    },
    { agentId, watchMs },
  )
}

async function localImport({ page, userData, folder }: Application, agentId: string, token: string): Promise<Figure> {
  const began = performance.now()
  const { conversations } = await page.evaluate(token => bridge.runHistoryImport(token, {}), token)
  const ms = performance.now() - began

  const memory = localMemoryDir(agentId, join(userData, 'sandbox-home'))!
  const files = globSync('history/**/*.md', { cwd: memory }).map(path => ({
    path,
    bytes: readFileSync(join(memory, path)),
  }))
  const plain = join(folder, 'plain')
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Bench', '-c', 'user.email=bench@localhost', ...args], {
      cwd: plain,
      env: { PATH: process.env.PATH },
    })
  mkdirSync(plain)
  git('init', '-q', '-b', 'main')
  const reference = timed(() => {
    for (const below of new Set(files.map(({ path }) => dirname(path))))
      mkdirSync(join(plain, below), { recursive: true })
    for (const { path, bytes } of files) writeFileSync(join(plain, path), bytes)
    git('add', '-A')
    // Its tidying up would go on in the background.
    git('-c', 'gc.auto=0', 'commit', '-qm', 'Plain')
  })
  return {
    what: `the import of ${conversations.toLocaleString('en')} conversations`,
    ms,
    reference: { what: `writing the ${files.length} files, git add, git commit`, ms: reference },
    goal: { timesReference: 2 },
  }
}

async function replies(application: Application, withHistory: string, without: string): Promise<Figure> {
  const ask = async (agentId: string) => (await askInWindow(application, agentId, `main:${agentId}`, '!say Hello.')).ms
  const rounds: [number, number][] = []
  for (let round = 0; round <= REPLIES; round++) rounds.push([await ask(withHistory), await ask(without)])
  // The first message of a chat opens it.
  rounds.shift()
  return {
    what: "a reply's first row after that import",
    ms: median(rounds.map(([ms]) => ms)),
    reference: { what: 'of a companion without history', ms: median(rounds.map(([, ms]) => ms)) },
    goal: { timesReference: 1.5 },
  }
}

function timed(work: () => void): number {
  const began = performance.now()
  work()
  return performance.now() - began
}
