// Translates the chats of a companion on Ruror Oviva for the runtime of this computer. Each becomes one conversation
// with exactly what the companion had in mind, and read-only volumes with everything else. Nothing is put in the place
// of what is missing unless the person accepted that, and the report names all of it. It writes only through its sink,
// so a preview and a restore come to the same verdict.
import { fieldsOf } from '../../../ground/is-record.ts'
import { breathe } from '../../system/breathe.ts'
import { type CapturedChat, capturedWindow } from './captured-chat.ts'
import { ChatConverter } from './chat-converter.ts'
import { ChatState } from './chat-state.ts'
import { components } from './entries.ts'
import { HistoryVolumes } from './history-volumes.ts'
import { type CloudConversionOptions, type ConversionSink, checkOptions, refuse } from './options.ts'
import type { CloudConversionReport, ConvertedVolume } from './report.ts'
import { ReportDraft } from './report-draft.ts'
import { takeCensus } from './tool-results.ts'
import { VolumeWriter } from './volume-writer.ts'

/** Fails with `CloudConversionBlocked`, or with a refusal. */
export async function convertCloudSteps(
  options: CloudConversionOptions,
  sink: ConversionSink,
): Promise<CloudConversionReport> {
  checkOptions(options)
  const report = new ReportDraft(options)
  const writer = new VolumeWriter(options, sink)
  await writer.writeAgent()
  if (typeof options.agent.system !== 'string') {
    report.loss.notes.push('The captured agent record carries no system prompt; the local agent gets the standard one.')
  }
  const excluded = new Set(options.excludeChats)
  for await (const chat of options.conversations) {
    await breathe()
    const state = new ChatState(chat, report)
    state.isExcluded = excluded.has(chat.id)
    report.volumes.push(...(await convertChat(chat, state, writer)))
  }
  return report.complete()
}

/** Gives what was written: the live conversation first, though it is written last. */
async function convertChat(chat: CapturedChat, state: ChatState, writer: VolumeWriter): Promise<ConvertedVolume[]> {
  const { report, title } = state
  const count = await walk(chat, message => takeCensus(state, fieldsOf(message)))
  report.counts.conversations++
  const liveId = writer.reserveIdentity(chat)
  const captured = capturedWindow(chat)
  if (state.isExcluded && chat.main) state.block("the main chat can't be kept as history only")
  if (!state.isExcluded && !captured) state.block('the backup recorded no active context for this chat')
  const window = state.isExcluded ? [] : (captured ?? [])
  state.windowSet = new Set(window)

  const history = new HistoryVolumes(state, writer.caps, writer.bytesOf)
  const converter = new ChatConverter(state, history)
  const volumes: ConvertedVolume[] = []
  async function writeFinished(): Promise<void> {
    for (const volume of history.finished.splice(0)) volumes.push(await writer.writeHistory(chat, state, volume))
  }
  const again = await walk(chat, message => {
    converter.take(fieldsOf(message))
    return history.finished.length > 0 ? writeFinished() : undefined
  })
  if (again !== count) refuse(`conversation ${chat.id} could not be read twice (${count} then ${again} messages)`)
  const active = converter.end(window, report.loss.fallbacks && !chat.main)
  await writeFinished()

  const { entries } = converter.live
  if (state.isExcluded) {
    const missing = (captured ?? []).filter(state.isMissing)
    const messages = volumes.reduce((sum, volume) => sum + volume.messages, 0)
    report.loss.excludedChats.push({ conversationId: chat.id, title, missing, messages })
    return entries.length === 0 ? volumes : refuse('an excluded chat produced live entries')
  }
  await breathe()
  converter.live.assertRowsAre(active)
  const live = await writer.writeLive(chat, state, liveId, entries, active)
  const parts = entries.reduce((sum, entry) => sum + components(entry), 0)
  if (parts > writer.caps.parts) {
    report.loss.notes.push(
      `${title}: its active context has ${parts} parts, more than one page of the chat view; it is carried whole, not trimmed.`,
    )
  }
  return [live, ...volumes]
}

/** Gives the number of messages. It waits only where there is something to wait for: a chat may have a million. */
async function walk(chat: CapturedChat, take: (message: unknown) => unknown): Promise<number> {
  let count = 0
  for await (const message of chat.messages) {
    count++
    const pause = take(message) ?? breathe()
    if (pause) await pause
  }
  return count
}
