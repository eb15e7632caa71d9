import { createContext, useContext } from 'react'

/** What every row of a transcript needs to know of the companion, the person and their settings. */
export interface TranscriptLook {
  companion: string
  companionPicture: string | null
  /** Text stands on a panel of its own, so that it reads over the picture behind the chat. */
  overPicture: boolean
  personPicture: string | null
  showReasoning: boolean
  showCompactions: boolean
  timeZone: string
}

const TranscriptLookContext = createContext<TranscriptLook>({
  companion: 'Agent',
  companionPicture: null,
  overPicture: false,
  personPicture: null,
  showReasoning: true,
  showCompactions: true,
  timeZone: 'UTC',
})

export const TranscriptLookProvider = TranscriptLookContext
export const useTranscriptLook = () => useContext(TranscriptLookContext)
