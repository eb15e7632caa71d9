import type { Backend } from '../../bridge/records/settings.ts'

export type PageId = 'welcome' | 'existing' | 'localExisting' | 'where' | 'cloud' | 'model' | 'agent' | 'tips'

/** Where the person is in the welcome guide, and what they have said so far. */
export interface Way {
  page: PageId
  /** Whether they have an agent already. */
  path: 'existing' | 'new'
  /** Where a new companion is to live. */
  place: Backend
  /** Where the agent is that they have. */
  existingPlace: Backend
  /** The new companion gets a name and no character: the questions for one are left out. */
  blank: boolean
  agentName: string
  /** Why the last step couldn't be taken. */
  error: string | null
}

export const BEGINNING: Way = {
  page: 'welcome',
  path: 'new',
  place: 'local',
  existingPlace: 'cloud',
  blank: false,
  agentName: '',
  error: null,
}

export interface PageProps {
  way: Way
  go: (change: Partial<Way>) => void
  /** The guide has done its work, and never comes again. */
  end: () => void
}
