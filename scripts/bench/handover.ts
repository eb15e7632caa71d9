// What a handover costs: one inspection beside the reading that it has to do, and the page's requests meanwhile.
import { mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../../e2e/fixture/application.ts'
import { AGENT, plantChat, plantCompanion, plantMemory } from '../../e2e/fixture/planted-chat.ts'
import { readLocalRecoveryCopy } from '../../main/recovery/local-copy/local-readback.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

const MESSAGES = 5000
const ROUNDS = 3

export const measure: Measure = async () => {
  const application = new Application()
  const store = plantCompanion(application)
  plantMemory(store)
  plantChat(store, 'long', MESSAGES)
  try {
    await application.start()
    await application.openMainChat()
    return await measureOn(application)
  } finally {
    await application.end()
  }
}

async function medianTime(work: () => Promise<unknown>, prepare = async () => {}): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await prepare()
    const began = performance.now()
    await work()
    times.push(performance.now() - began)
  }
  return median(times)
}

async function measureOn({ page, controls, folder, userData }: Application): ReturnType<Measure> {
  // Each into a new folder, as an inspection's capture is.
  const backup = await medianTime(
    () => page.evaluate(agentId => bridge.backUpNow(agentId, true), AGENT),
    async () => {
      await controls.send({ command: 'answer', paths: [mkdtempSync(join(folder, 'backups-'))] })
      await page.evaluate(() => bridge.chooseBackupFolder())
    },
  )
  const { receiptId, destinationAgentId, error } = await page.evaluate(async agentId => {
    const [latest] = await bridge.listBackups(agentId)
    return bridge.restoreBackupCopy((await bridge.previewBackupRestore(agentId, latest!.id)).token)
  }, AGENT)
  if (!receiptId || !destinationAgentId) throw new Error(`The restore failed: ${error}`)
  const runtimeHome = join(userData, 'sandbox-home')
  const readback = await medianTime(() => readLocalRecoveryCopy({ agentId: destinationAgentId, runtimeHome }))
  // A preview is one inspection and the saving of its journal.
  const preview = () => page.evaluate(async id => (await bridge.previewRecoveryHandover(id)).token, receiptId)
  const inspection = await medianTime(preview)

  const waits = await page.evaluate(
    async token => {
      const waits: number[] = []
      let isOver = false
      const handover = bridge.confirmRecoveryHandover(token, ['manual']).finally(() => (isOver = true))
      while (!isOver) {
        const asked = performance.now()
        await bridge.getSettings()
        waits.push(performance.now() - asked)
        await new Promise(resolve => setTimeout(resolve, 10))
      }
      await handover
      return waits
    },
    await preview(),
  )

  return [
    {
      what: `one inspection of a handover with ${MESSAGES.toLocaleString('en')} messages`,
      ms: inspection,
      reference: { what: 'a full backup and a readback', ms: backup + readback },
      goal: { timesReference: 2 },
    },
    {
      what: 'the slowest getSettings of the page during a handover',
      ms: Math.max(...waits),
      reference: { what: 'a usual one then', ms: median(waits) },
      goal: { ms: 50 },
    },
  ]
}
