import type { ActivityPhase } from '../records/chat.ts'

const PHASES: Record<string, ActivityPhase> = {
  Starting: 'starting',
  Thinking: 'thinking',
  Responding: 'writing',
  'Running tool': 'tool',
  'Running command': 'tool',
  'Waiting for approval': 'approval',
  'Waiting for your approval': 'approval',
  'Waiting for your answer': 'question',
  Stopping: 'stopping',
}

/** What a turn's activity stands for; nothing for words of their own, as a command or a destination has. */
export const activityPhase = (label: string): ActivityPhase | undefined =>
  label.startsWith('Retrying') ? 'retry' : PHASES[label]
