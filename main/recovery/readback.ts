import type { ReadbackArtifact } from '../../bridge/records/recovery.ts'
import { isRecord } from '../../ground/is-record.ts'
import { isHash } from '../backup/digests.ts'
import { isCount, isFilledText } from '../backup/values.ts'

/** A finished copy as it was read from where it lives. */
export interface RecoveryReadback {
  /** Equal for an unchanged copy. */
  fingerprint: string
  /** Of its data alone, whichever connection it was read through. */
  dataMark: string
  /** Sorted by path. */
  artifacts: ReadbackArtifact[]
}

export function assertRecoveryReadback(readback: unknown): asserts readback is RecoveryReadback {
  const isMarked = isRecord(readback) && isHash(readback.fingerprint) && isHash(readback.dataMark)
  if (!isMarked || !Array.isArray(readback.artifacts) || readback.artifacts.length === 0) {
    throw new Error('Recovery readback evidence is incomplete')
  }
  const paths = new Set<unknown>()
  for (const artifact of readback.artifacts) {
    if (!isArtifact(artifact) || paths.has(artifact.path)) throw new Error('Invalid recovery readback artifact')
    paths.add(artifact.path)
  }
}

const isArtifact = (value: unknown): value is ReadbackArtifact =>
  isRecord(value) && isPlainPath(value.path) && isHash(value.hash) && isCount(value.size)

const isPlainPath = (path: unknown) =>
  isFilledText(path) && !/^\/|\\/.test(path) && !path.split('/').some(part => part === '.' || part === '..')
