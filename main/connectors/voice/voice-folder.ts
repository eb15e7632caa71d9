// Where the audio that tools make is kept: among the person's music, since it is theirs.
import { mkdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode } from '../../../ground/error-code.ts'
import type { Clock } from '../../system/clock.ts'

/**
 * The lookup takes the exact string, so a type that isn't listed, or one with parameters behind it
 * such as "audio/wav; rate=24000", gets the ending mp3 in saveAudio.
 */
const AUDIO_EXT = new Map([
  ['audio/wav', 'wav'],
  ['audio/x-wav', 'wav'],
  ['audio/ogg', 'ogg'],
  ['audio/webm', 'webm'],
  ['audio/mp4', 'm4a'],
  ['audio/aac', 'aac'],
  ['audio/flac', 'flac'],
])

export class VoiceFolder {
  readonly #musicFolder: () => string
  readonly #clock: Clock

  constructor(musicFolder: () => string, clock: Clock) {
    this.#musicFolder = musicFolder
    this.#clock = clock
  }

  /** Made when it isn't there. */
  path(): string {
    const folder = join(this.#musicFolder(), 'Tallowmere')
    mkdirSync(folder, { recursive: true })
    return folder
  }

  /** Gives the new file's path. */
  async saveAudio(bytes: Uint8Array, mimeType: string): Promise<string> {
    // Windows allows no colon in a file name, so T03:04:05.678Z becomes T03-04-05-678Z.
    const time = new Date(this.#clock.now()).toISOString().replace(/[:.]/g, '-')
    const start = join(this.path(), `voice-${time}`)
    for (let count = 1; ; count++) {
      const path = `${start}${count > 1 ? `-${count}` : ''}.${AUDIO_EXT.get(mimeType) ?? 'mp3'}`
      try {
        // With wx the write fails when the path exists, so no earlier recording is overwritten.
        // The loop then tries the same name with -2, -3 and so on; any other failure goes to the
        // caller.
        await writeFile(path, bytes, { flag: 'wx' })
        return path
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error
      }
    }
  }
}
