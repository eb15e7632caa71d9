import type { RestoreResult } from '../../../bridge/records/recovery.ts'
import type { RestoreDestination } from './destination.ts'
import type { ConversionChoices, PreparedRestore } from './plan/prepared-restore.ts'
import type { Progress } from './progress.ts'

/** What the steps of one restore share. */
export interface RestoreRun {
  destination: RestoreDestination
  prepared: PreparedRestore
  choices: ConversionChoices
  progress: Progress
  /** Gains what the copy has received, step by step. */
  result: RestoreResult
  /** Removed at the end, however that comes. */
  stagingFolder?: string
}
