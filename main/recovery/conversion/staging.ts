// Runs a conversion into a folder, with a record of where each message went, and checks the whole as a native archive.
import { mkdirSync, realpathSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { validateNativeArchive } from '../../backup/native/inspect-archive.ts'
import { NATIVE_RUNTIME_VERSION, type NativeArchive, type NativeFile } from '../../backup/native/native-archive.ts'
import { stageFile } from '../native/store-files.ts'
import { convertCloudSteps } from './convert.ts'
import type { CloudConversionOptions, ConversionSink } from './options.ts'
import type { CloudConversionReport } from './report.ts'

const LINES_A_WRITE = 1000

export interface StagedConversion extends CloudConversionReport {
  archive: NativeArchive
}

/** What was staged stays, also after a failure: the caller imports or removes it. */
export async function convertCloudToStagingAsync(
  options: CloudConversionOptions & { stagingDir: string; placementsFile: string },
): Promise<StagedConversion> {
  const { stagingDir, placementsFile, localAgentId: sourceAgentId } = options
  for (const folder of [stagingDir, dirname(placementsFile)]) mkdirSync(folder, { recursive: true, mode: 0o700 })
  // Needs the folder to exist, so it follows the `mkdirSync` calls.
  const root = realpathSync(stagingDir)
  // 'wx' fails if the file is already there, so an earlier record is never overwritten. It is
  // opened before the `try`, as there is nothing to close if this fails.
  const placements = await open(placementsFile, 'wx', 0o600)
  const files: NativeFile[] = []
  const lines: string[] = []
  // `splice(0)` empties the buffer before the write begins, so no line is written twice.
  const writeLines = () => placements.appendFile(lines.splice(0).join(''))
  const sink: ConversionSink = {
    file: async (path, bytes) => files.push(await stageFile(root, path, bytes)),
    // `push` gives the new length: the 1000th line returns a write that the conversion waits for,
    // and the earlier ones return nothing.
    message: placement => (lines.push(`${JSON.stringify(placement)}\n`) >= LINES_A_WRITE ? writeLines() : undefined),
  }
  try {
    const report = await convertCloudSteps(options, sink)
    const runtimeVersion = NATIVE_RUNTIME_VERSION
    const archive: NativeArchive = { version: 1, runtimeVersion, sourceAgentId, files, visibility: 'source' }
    // Looks at the archive once every file is staged; a failure rejects but removes nothing.
    await validateNativeArchive(archive)
    return { ...report, archive }
  } finally {
    // Writes the remaining lines after a failure too, and closes the file even if that write
    // fails.
    await writeLines().finally(() => placements.close())
  }
}
