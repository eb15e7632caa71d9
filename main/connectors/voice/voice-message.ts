// A voice message: the service is asked for speech, waited for, and its audio fetched into the voice folder.
import type { ToolServer } from '#letta-client'
import type { ConnectorVoice } from '../../../bridge/requests/connectors.ts'
import { DEFAULT_VOICE_MODEL } from '../../../bridge/services/voice-model.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { type Clock, pause } from '../../system/clock.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { textArgument } from '../../tools/agent-tool.ts'
import type { ConnectionPool } from '../connections/connection-pool.ts'
import { shownText } from '../connections/connector-failure.ts'
import type { ConnectorList } from '../stored/connector-list.ts'
import { audioUrls, downloadAudio, tokenHostCheck } from './audio-download.ts'
import { parseJsonText, parseVoices, resultText } from './server-answers.ts'
import { GENERATE_SPEECH } from './speak-tool.ts'
import type { VoiceFolder } from './voice-folder.ts'

const LIST_LIMIT_MS = 30_000
const GENERATION_LIMIT_MS = 3 * 60_000
const LONGEST_STATUS = 1500
const VOICE_LISTS = ['creative_list_voices', 'search_voices', 'list_voices', 'get_voices']

/**
 * What speak and listVoices need from the rest of the program. The clock measures both the polling
 * and the time limit for lists, so a test can drive them without real waiting.
 */
export interface VoiceNeeds {
  list: ConnectorList
  pool: ConnectionPool
  clock: Clock
  voiceFolder: VoiceFolder
  tokenFor(stored: StoredConnector): Promise<string | null>
}

/** One connector's server, asked for text. */
class SpeechService {
  readonly #needs: VoiceNeeds
  readonly #stored: StoredConnector
  readonly #server: ToolServer

  constructor(needs: VoiceNeeds, stored: StoredConnector, server: ToolServer) {
    this.#needs = needs
    // The connect may have renewed its sign-in.
    this.#stored = needs.list.find(stored.id) ?? stored
    this.#server = server
  }

  shown(text: string): string {
    return shownText(text, this.#stored)
  }

  /**
   * A call that fails throws an error whose text went through shown first, since it can end up in
   * the chat. An answer that the tool itself marks as an error is returned instead, and the caller
   * has to look at isError.
   */
  async ask(tool: string, args: Record<string, unknown>, signal?: AbortSignal) {
    try {
      const result = await this.#needs.pool.callTool(this.#stored.id, this.#server, tool, args, signal)
      return { text: resultText(result), isError: result.isError }
    } catch (error) {
      throw new Error(this.shown(messageOf(error)))
    }
  }

  async voices(tool: string, args: Record<string, unknown>): Promise<ConnectorVoice[]> {
    // The signal comes from the time limit, so a request that takes longer than 30 seconds is told
    // to stop.
    const { text } = await withTimeLimit(this.#needs.clock, LIST_LIMIT_MS, signal => this.ask(tool, args, signal))
    return parseVoices(text)
  }

  /** Gives the last status. */
  async completion(run: Record<string, unknown>, signal?: AbortSignal): Promise<Record<string, unknown>> {
    const { clock } = this.#needs
    const deadline = clock.now() + GENERATION_LIMIT_MS
    const question = { flow_id: run.flow_id, session_ids: run.session_ids, context: 'Waiting for the voice message' }
    let status: Record<string, unknown> = {}
    // The deadline is checked only before a wait, so the last round may end after it by one wait
    // and one request.
    while (clock.now() < deadline) {
      if (signal?.aborted) throw new Error('Stopped.')
      // The service proposes the pause, and it is kept between 1 and 10 seconds: 30 becomes 10,
      // and 0.2 becomes 1. A missing, unreadable or zero value counts as 2, which also holds for
      // the first round, when status is still empty.
      const seconds = Math.min(10, Math.max(1, Number(status.poll_after_seconds) || 2))
      await pause(clock, seconds * 1000)
      // The pause isn't given the signal, so a stop during it is noticed only here, up to 10
      // seconds later, but before another request goes out.
      if (signal?.aborted) throw new Error('Stopped.')
      const { text } = await this.ask('creative_get_flow_run_status', question, signal)
      status = parseJsonText(text)
      // Failures are looked at before completion, so a run that reports both counts as failed.
      if (status.has_failures === true) {
        throw new Error(`ElevenLabs couldn't make the voice message: ${this.shown(text)}`)
      }
      if (status.all_completed === true) return status
    }
    throw new Error('ElevenLabs is taking too long. Try again in a moment.')
  }
}

/** Gives what the companion is told; the chat finds the audio by its path in there. */
export async function speak(
  needs: VoiceNeeds,
  stored: StoredConnector,
  args: Record<string, unknown>,
  signal?: AbortSignal,
): Promise<string> {
  // The connection has to be there before the service is constructed, because the constructor
  // looks up the stored connector again to get what connecting may have changed.
  const service = new SpeechService(needs, stored, await needs.pool.connection(stored))
  const prompt = textArgument(args.text).trim()
  if (prompt === '') throw new Error('Nothing to say: pass the text to speak.')
  // The voice named in the call goes first, then the connector's default, then the first one the
  // service lists. An empty voice_id falls through to the next, and the list is requested only
  // when the first two give nothing.
  const voice =
    (typeof args.voice_id === 'string' && args.voice_id) ||
    stored.defaultVoice?.id ||
    (await service.voices('creative_list_voices', { context: 'Picking a voice for a voice message' }))[0]?.id
  if (!voice) throw new Error('No voice to use. Choose one on the Connectors page.')

  const order = {
    prompt,
    voice_id: voice,
    model_id: stored.voiceModel ?? DEFAULT_VOICE_MODEL,
    generations_count: 1,
    context: 'A voice message for the user, sent from Tallowmere',
  }
  const { text, isError } = await service.ask(GENERATE_SPEECH, order, signal)
  // The answer's own text is the best reason to give; the fixed sentence serves only when that
  // text is empty.
  if (isError) throw new Error(service.shown(text) || "ElevenLabs couldn't start the voice message.")
  const run = parseJsonText(text)
  // The polling asks by exactly these two values, so without them there is nothing to wait for,
  // and the run is given up here.
  if (typeof run.flow_id !== 'string' || !Array.isArray(run.session_ids)) {
    throw new Error(`ElevenLabs answered unexpectedly: ${service.shown(text)}`)
  }

  const status = await service.completion(run, signal)
  // The token is asked for after the wait, which can last minutes; one taken at the start could
  // have expired by now.
  const token = await needs.tokenFor(stored)
  const audio = await downloadAudio(audioUrls(status), token, tokenHostCheck(stored.url ?? ''), signal)
  // The speech is paid for by now, so the companion is told where it is, whatever kept it from this computer.
  const path = audio && (await needs.voiceFolder.saveAudio(audio.bytes, audio.mimeType).catch(warnUnsaved))
  const canvas = typeof run.url === 'string' ? `\nOpen in ElevenLabs: ${run.url}` : ''
  // The path is missing when no audio was downloaded or when saving failed. Neither is thrown as
  // an error: the companion gets the link, if there is one, and the start of the last status
  // instead.
  if (path) return `Voice message sent. Audio saved as: ${path}${canvas}`
  const details = cutText(JSON.stringify(status), LONGEST_STATUS)
  return `The voice message is ready in ElevenLabs, but Tallowmere couldn't download it.${canvas}\n${details}`
}

/**
 * It returns undefined, so after a failed save the path in speak is empty and the text without a
 * path is used.
 */
const warnUnsaved = (error: Error) => console.warn(`[connectors] a voice message couldn't be saved: ${error.message}`)

export async function listVoices(needs: VoiceNeeds, stored: StoredConnector): Promise<ConnectorVoice[]> {
  const server = await needs.pool.connection(stored)
  // A known name wins over any other tool with "voices" in its name. Among several known ones the
  // server's order decides, not the order in VOICE_LISTS.
  const tool =
    server.tools.find(({ name }) => VOICE_LISTS.includes(name)) ??
    server.tools.find(({ name }) => name.includes('voices'))
  if (!tool) throw new Error('This connector has no tool that lists voices. Type the voice name instead.')
  const { required } = tool.inputSchema
  // The context is sent only to a tool whose schema requires it, since another server's tool may
  // not know that argument.
  const needsContext = Array.isArray(required) && required.includes('context')
  const args = needsContext ? { context: 'Choosing the default voice in Tallowmere' } : {}
  const voices = await new SpeechService(needs, stored, server).voices(tool.name, args)
  // An empty list is treated like an unreadable one, so the caller gets either at least one voice
  // or an error.
  if (voices.length === 0) throw new Error("Couldn't read the voice list. Type the voice name instead.")
  return voices
}
