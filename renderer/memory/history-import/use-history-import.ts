// The way of an import through its dialog: an export is chosen, looked at, and brought in.
import { useEffect, useState } from 'react'
import type { HistoryImportPreview, HistoryImportResult } from '../../../bridge/requests/history-import.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { useNamedWork } from '../../ui/use-work.ts'

export type HistoryImport = ReturnType<typeof useHistoryImport>

export function useHistoryImport(agentId: string) {
  const bridge = useBridge()
  const [preview, setPreview] = useState<HistoryImportPreview | null>(null)
  const [result, setResult] = useState<HistoryImportResult | null>(null)
  const [personName, setPersonName] = useState('')
  const [includeArchived, setIncludeArchived] = useState(true)
  const { busy, error, run: work, clearError } = useNamedWork<'choose' | 'import'>()
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(null)

  useEffect(() => bridge.onEvent(event => event.type === 'history.progress' && setProgress(event)), [bridge])

  const choose = () =>
    work('choose', async () => {
      const chosen = await bridge.chooseHistoryImport(agentId)
      if (chosen) setPreview(chosen)
    })

  const run = (token: string) =>
    work('import', async () => {
      setProgress(null)
      const name = personName.trim()
      setResult(await bridge.runHistoryImport(token, { ...(name && { personName: name }), includeArchived }))
    })

  /** The person's name and their choice about archived chats stay. */
  function startOver(): void {
    setPreview(null)
    setResult(null)
    clearError()
  }

  const counts = {
    conversations: preview ? preview.conversations - (includeArchived ? 0 : preview.archived) : 0,
    messages: preview ? preview.messages - (includeArchived ? 0 : preview.archivedMessages) : 0,
  }
  const state = { preview, result, counts, personName, includeArchived, busy, error, progress }
  return { ...state, setPersonName, setIncludeArchived, choose, run, startOver }
}
