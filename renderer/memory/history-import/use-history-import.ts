// The way of an import through its dialog: an export is chosen, looked at, and brought in.
import { useEffect, useState } from 'react'
import type { HistoryImportPreview, HistoryImportResult } from '../../../bridge/requests/history-import.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'

export type HistoryImport = ReturnType<typeof useHistoryImport>

export function useHistoryImport(agentId: string) {
  const bridge = useBridge()
  const [preview, setPreview] = useState<HistoryImportPreview | null>(null)
  const [result, setResult] = useState<HistoryImportResult | null>(null)
  const [personName, setPersonName] = useState('')
  const [includeArchived, setIncludeArchived] = useState(true)
  const [busy, setBusy] = useState<'choose' | 'import' | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(null)

  useEffect(() => bridge.onEvent(event => event.type === 'history.progress' && setProgress(event)), [bridge])

  async function work(kind: 'choose' | 'import', step: () => Promise<void>): Promise<void> {
    setBusy(kind)
    setError(null)
    try {
      await step()
    } catch (failure) {
      setError(requestFailure(failure))
    }
    setBusy(null)
  }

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
    setError(null)
  }

  const counts = {
    conversations: preview ? preview.conversations - (includeArchived ? 0 : preview.archived) : 0,
    messages: preview ? preview.messages - (includeArchived ? 0 : preview.archivedMessages) : 0,
  }
  const state = { preview, result, counts, personName, includeArchived, busy, error, progress }
  return { ...state, setPersonName, setIncludeArchived, choose, run, startOver }
}
