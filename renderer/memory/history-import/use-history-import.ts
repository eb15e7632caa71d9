// The way of an import through its dialog: an export is chosen, looked at, and brought in.
import { useState } from 'react'
import type { HistoryImportPreview } from '../../../bridge/requests/history-import.ts'
import { draftKey } from '../../store/kept-drafts.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { useKeptText } from '../../ui/use-kept-form.ts'
import { useLongWork } from '../../ui/use-long-work.ts'
import { useWork } from '../../ui/use-work.ts'

export type HistoryImport = ReturnType<typeof useHistoryImport>

/**
 * Two pieces of work run one after the other. Choosing fills `preview`, whose token then starts
 * the import, and the import's value becomes `result`.
 */
export function useHistoryImport(agentId: string, open: boolean) {
  const bridge = useBridge()
  const [preview, setPreview] = useState<HistoryImportPreview | null>(null)
  // Keyed by agent, so a name typed for one isn't offered for another.
  const { text: personName, write: setPersonName } = useKeptText(draftKey('name in past chats', agentId))
  const [includeArchived, setIncludeArchived] = useState(true)
  const choosing = useWork()
  const importing = useLongWork('runHistoryImport', agentId, open)

  const choose = () =>
    choosing.run(async () => {
      const chosen = await bridge.chooseHistoryImport(agentId)
      // Null means that no file was chosen, and the state stays as it was.
      if (chosen) setPreview(chosen)
    })

  function run(token: string) {
    const name = personName.trim()
    // A name of spaces only counts as none, and the field is then left out of the request.
    return importing.run(() => bridge.runHistoryImport(token, { ...(name && { personName: name }), includeArchived }))
  }

  /** The person's name and their choice about archived chats stay. */
  function startOver(): void {
    setPreview(null)
    importing.forget()
    choosing.clearError()
  }

  // With 1200 conversations of which 1199 are archived, unticking leaves 1. Without a preview both
  // are 0.
  const counts = {
    conversations: preview ? preview.conversations - (includeArchived ? 0 : preview.archived) : 0,
    messages: preview ? preview.messages - (includeArchived ? 0 : preview.archivedMessages) : 0,
  }
  // A running import takes precedence over choosing in `busy`, while a failure to choose comes
  // first in `error`.
  return {
    preview,
    result: importing.value,
    counts,
    personName,
    includeArchived,
    busy: importing.running ? ('import' as const) : choosing.busy ? ('choose' as const) : null,
    error: choosing.error ?? importing.error,
    progress: importing.progress,
    setPersonName,
    setIncludeArchived,
    choose,
    run,
    startOver,
  }
}
