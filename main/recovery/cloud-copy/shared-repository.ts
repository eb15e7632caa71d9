// Makes a shared repository anew for a recovery copy: the source's own stays with the source.
import { randomUUID } from 'node:crypto'
import type { Repository } from '#letta-client'
import { isFilledText } from '../../backup/values.ts'
import { CopyFailure, type SharedRepository } from '../restore/destination.ts'
import { RECOVERY_ARCHIVES } from '../restore/reserved-paths.ts'
import { agentAddress, type CloudService } from './cloud-service.ts'
import { isStageable, StagedRepository } from './staged-repository.ts'

/**
 * Allocates a new repository for a copy, fills it by a staged push, and notes in the copy's memory
 * which source it stands for. Writing needs an attachment with write permission, so a source that
 * was only readable is attached for writing first and set back to reading at the end, also after a
 * failure. Once the service has confirmed the allocation, failures carry the destination's ids,
 * because the new repository is kept. The two checks look only at the source's data and send
 * nothing.
 */
export interface CloudCopy {
  id: string
  memory: StagedRepository
  /** The repositories that were made for it. */
  shared: Repository[]
}

export function checkSharedMetadata({ originalId, name, permissions }: SharedRepository): void {
  if (!isFilledText(originalId) || !isFilledText(name) || !['read', 'read_write'].includes(permissions)) {
    throw new Error('Invalid shared repository recovery metadata')
  }
}

export function checkSharedPaths({ files }: SharedRepository): void {
  // Paths that differ only in case count as one: Notes.md and notes.md would meet in the same file
  // where the file system ignores case.
  const distinct = new Set(files.map(({ path }) => path.toLowerCase()))
  if (distinct.size < files.length || !files.every(({ path }) => isStageable(path))) {
    throw new Error('Unsafe shared repository recovery path')
  }
}

export async function recreateShared(service: CloudService, copy: CloudCopy, source: SharedRepository) {
  const { originalId, permissions } = source
  const uuid = randomUUID()
  const name = `recovery-${uuid}`
  // A failed request doesn't prove that nothing was made. The random name in the message is what
  // such a repository can be found by.
  const made = await service.rest.repositories.create(name).catch(cause => {
    const message = `Shared repository allocation outcome unknown; no automatic retry. Inspect repository ${name}`
    throw new Error(message, { cause })
  })
  const id = made?.id
  const marks = { destinationAgentId: copy.id, ...(isFilledText(id) && { destinationRepositoryId: id }) }
  // If the service answered with the source's own id, the steps below would write into the source.
  if (!isFilledText(id) || id === originalId || made.name !== name) {
    throw new CopyFailure('Cloud did not allocate a fresh shared repository', marks)
  }
  // Noted before anything is attached or pushed, so the copy also lists a repository whose filling
  // fails.
  copy.shared.push({ id, name })

  /** It could be written to for the push; also after a failure it mustn't stay so. */
  async function takeBackWriting(): Promise<void> {
    try {
      await service.rest.request('DELETE', `${agentAddress(copy.id)}/repositories/${encodeURIComponent(id)}`)
      await attach(service, copy.id, id, 'read')
    } catch {
      const message =
        'Shared repository permission restoration failed; inspect retained destination attachment before use'
      throw new CopyFailure(message, marks)
    }
  }

  try {
    await attach(service, copy.id, id, 'read_write')
    await fill(await StagedRepository.open(service, copy.id, name), source)
    const mapping = { originalId, originalName: source.name, destinationId: id, destinationName: name, permissions }
    // Staged only after the filling has succeeded, so no mapping points to a repository that
    // failed. It leaves this computer when the copy's memory is published.
    await copy.memory.stage(`${RECOVERY_ARCHIVES}/shared-${uuid}.json`, JSON.stringify(mapping))
    return mapping
  } catch (error) {
    throw new CopyFailure(error instanceof Error ? error : 'Shared recovery failed; partial repository retained', marks)
  } finally {
    // When this throws, its failure takes the place of the one thrown above.
    if (permissions === 'read') await takeBackWriting()
  }
}

async function attach({ rest }: CloudService, agentId: string, id: string, permissions: 'read' | 'read_write') {
  await rest.repositories.attach(agentId, id, permissions)
  // The listing is asked for afresh, and the attachment counts only when both id and permission
  // match; no list at all is a failure too.
  const attached = await rest.repositories.listOfAgent(agentId)
  if (!attached?.some(entry => entry.id === id && entry.permissions === permissions)) {
    throw new Error('Cloud repository attachment permissions could not be verified')
  }
}

async function fill(staged: StagedRepository, { files, gitBundle }: SharedRepository): Promise<void> {
  try {
    for (const { path, bytes } of files) await staged.stage(path, bytes)
    if (gitBundle) await staged.history.importBundle(gitBundle)
    await staged.publish()
  } finally {
    await staged.discard()
  }
}
