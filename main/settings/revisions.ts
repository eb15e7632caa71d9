import { randomUUID } from 'node:crypto'
import type { Backend } from '../../bridge/records/settings.ts'
import type { StoredSettings } from './stored-settings.ts'

/**
 * Each backend has a revision: a text that changes whenever another account or server may stand behind it.
 * What belongs to an account is kept, or compared, with the revision under which it was learned.
 */
export function revisionOf(stored: StoredSettings, backend: Backend): string {
  if (!stored.connectionRevisions) return stored.connectionRevision ?? 'initial'
  return stored.connectionRevisions[backend] ?? `unset:${backend}`
}

/** A copy in which `renewed` have new revisions and `active` is the backend in effect; `previous` was so before. */
export function withNewRevisions(
  stored: StoredSettings,
  active: Backend,
  renewed: readonly Backend[],
  previous: Backend = active,
): StoredSettings {
  const revisions = { ...(stored.connectionRevisions ?? { [previous]: stored.connectionRevision ?? 'initial' }) }
  for (const backend of renewed) revisions[backend] = randomUUID()
  revisions[active] ??= `unset:${active}`
  return { ...stored, connectionRevisions: revisions, connectionRevision: revisions[active] }
}
