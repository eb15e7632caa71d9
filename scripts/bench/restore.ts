// What a restore costs: in time beside the backup that it comes from, and for the page that asks meanwhile.
import { mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../../e2e/fixture/application.ts'
import { AGENT, plantChat, plantCompanion, plantMemory } from '../../e2e/fixture/planted-chat.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * Backs up a long planted chat and restores it, several times in one running application, while
 * the page keeps asking for its settings. Each round returns the time of the backup, the time of
 * the restore and all the waits of those questions. The figures then set the restore beside the
 * backup, and the slowest wait beside the usual one.
 */
const LONG = 50_000
const ROUNDS = 3

export const measure: Measure = async () => {
  const application = new Application()
  // The companion, its memory and its chat are all planted before the application starts.
  const store = plantCompanion(application)
  plantMemory(store)
  plantChat(store, 'long', LONG)
  const rounds: Awaited<ReturnType<typeof backUpAndRestore>>[] = []
  try {
    await application.start()
    for (let round = 0; round < ROUNDS; round++) rounds.push(await backUpAndRestore(application))
  } finally {
    await application.end()
  }
  return [
    {
      what: `a native restore of ${LONG.toLocaleString('en')} messages, from confirmation to receipt`,
      ms: median(rounds.map(({ restore }) => restore)),
      reference: { what: 'a full backup of them', ms: median(rounds.map(({ backup }) => backup)) },
      goal: { timesReference: 4 },
    },
    {
      what: 'the slowest getSettings of the page during preview and restore',
      ms: median(rounds.map(({ waits }) => Math.max(...waits))),
      reference: { what: 'a usual one then', ms: median(rounds.flatMap(({ waits }) => waits)) },
      goal: { ms: 200 },
    },
  ]
}

/** Into a new folder, so that every piece has to be written. */
async function backUpAndRestore({ controls, page, folder }: Application) {
  // The answer with the folder is sent ahead, before the page asks for one in chooseBackupFolder.
  await controls.send({ command: 'answer', paths: [mkdtempSync(join(folder, 'backups-'))] })
  return page.evaluate(async agentId => {
    await bridge.chooseBackupFolder()
    await bridge.listConversations(agentId)
    let began = performance.now()
    const { id } = await bridge.backUpNow(agentId, true)
    const backup = performance.now() - began

    const waits: number[] = []
    let isOver = false
    // Runs beside the preview and the restore without being awaited here. It asks one question at
    // a time with a pause of 10 ms, so a blocked main process shows as one long wait.
    const asking = (async () => {
      while (!isOver) {
        const asked = performance.now()
        await bridge.getSettings()
        waits.push(performance.now() - asked)
        await new Promise(resolve => setTimeout(resolve, 10))
      }
    })()
    const plan = await bridge.previewBackupRestore(agentId, id)
    // The clock starts again after the preview, which therefore counts for the waits but not for
    // the restore.
    began = performance.now()
    const result = await bridge.restoreBackupCopy(plan.token)
    const restore = performance.now() - began
    isOver = true
    // Lets the question still under way finish, so that its wait is in the list before that is
    // returned.
    await asking
    if (!result.receiptId || !result.activeContextRehydrated) throw new Error(`The restore failed: ${result.error}`)
    return { backup, restore, waits }
  }, AGENT)
}
