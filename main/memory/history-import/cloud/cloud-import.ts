// An import for a companion on Ruror Oviva. Its own memory stays as it is: the history goes into a repository of its
// own on the person's account, which the companion may read.
import type { HistoryImportResult } from '../../../../bridge/requests/history-import.ts'
import type { Clock } from '../../../system/clock.ts'
import type { ExportThread } from '../export-thread.ts'
import { buildIndexes } from '../files/history-indexes.ts'
import { recordPath } from '../files/import-record.ts'
import { staleImportFiles } from '../files/stale-files.ts'
import type { ImportChoices } from '../loaded-export.ts'
import type { HistoryCloudAccess } from './cloud-access.ts'
import { HistoryRepository } from './history-repository.ts'
import { readManifest, repositoryName } from './manifest.ts'

interface CloudImport {
  agentId: string
  thread: ExportThread
  choices: ImportChoices
  cloud: HistoryCloudAccess
  checkpointFolder: string
  clock: Clock
  onProgress(done: number, total: number): void
}

export async function runCloudImport(job: CloudImport): Promise<HistoryImportResult> {
  const { agentId, thread, cloud, onProgress } = job
  const name = repositoryName(agentId)
  const id = (await cloud.findRepository(name)) ?? (await cloud.createRepository(name))
  const repository = await HistoryRepository.open(cloud, id, job.checkpointFolder)
  const { source, conversations, files } = await thread.ask('planUpload', job.choices)

  // The record, the indexes and the manifest are a step each.
  const total = files.length + 3
  let done = 0
  onProgress(done, total)
  for (const [index, { path, sha, title, messages }] of files.entries()) {
    await repository.put(path, { sha, title, messages }, () => thread.ask('uploadedFile', index))
    onProgress(++done, total)
  }
  for (const path of staleImportFiles(repository.paths, files, source)) await repository.remove(path)

  const previous = await cloud.readFile(id, recordPath(source))
  await repository.putText(recordPath(source), await thread.ask('uploadedRecord', previous, job.clock.now()))
  const { records } = repository.manifest
  if (!records.includes(source)) records.push(source)
  onProgress(++done, total)

  for (const { path, content } of buildIndexes(await repository.conversations(), records)) {
    await repository.putText(path, content)
  }
  onProgress(++done, total)

  await repository.finishFor(agentId)
  onProgress(total, total)
  return { ...repository.counts, conversations, files: files.length }
}

/** The files that earlier imports have brought to a companion. */
export async function uploadedPaths(cloud: HistoryCloudAccess, agentId: string): Promise<Set<string>> {
  const id = await cloud.findRepository(repositoryName(agentId))
  return new Set(id ? (await readManifest(cloud, id)).files.keys() : [])
}
