import type { TranscriptAccumulator } from './contract.ts'

export function transcript(): TranscriptAccumulator {
  throw new Error('No transcript yet.')
}
