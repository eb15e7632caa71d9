import { useCallback, useEffect, useRef, useState } from 'react'
import type { CommandResult } from '../../../bridge/requests/commands.ts'
import type {
  ModFolderView,
  ModImportPreview,
  ModSourceView,
  ModsOffState,
  ModsOverview,
} from '../../../bridge/requests/mods.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useAppStore, useBridge, useStoreApi } from '../../store/use-app-store.tsx'

/**
 * What the mods screen holds and does. One step runs at a time, and the overview is read again after each. What
 * comes back for another companion or connection is dropped.
 */
export function useMods(agentId: string | null) {
  const bridge = useBridge()
  const store = useStoreApi()
  const loadChatCommands = useAppStore(state => state.loadChatCommands)
  const [overview, setOverview] = useState<ModsOverview | null>(null)
  const [busy, setBusy] = useState(true)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const [preview, setPreview] = useState<ModImportPreview | null>(null)
  const [source, setSource] = useState<ModSourceView | null>(null)
  const shown = useRef(false)
  const locked = useRef(false)

  /** Its result tells whether what is then known still belongs on this screen. */
  const stillWanted = useCallback(() => {
    const before = store.getState()
    return () => {
      const now = store.getState()
      return shown.current && now.backendEpoch === before.backendEpoch && now.agentId === before.agentId
    }
  }, [store])

  const run = useCallback(
    async (work: (wanted: () => boolean) => Promise<void>) => {
      if (locked.current) return
      const wanted = stillWanted()
      locked.current = true
      setBusy(true)
      setError(null)
      try {
        await work(wanted)
        const read = wanted() && (await bridge.getModsOverview(agentId))
        if (read && wanted()) setOverview(read)
      } catch (failure) {
        if (wanted()) setError(requestFailure(failure))
      }
      locked.current = false
      setBusy(false)
    },
    [bridge, agentId, stillWanted],
  )

  const retry = useCallback(() => void run(async () => {}), [run])
  useEffect(() => {
    shown.current = true
    retry()
    return () => {
      shown.current = false
    }
  }, [retry])

  return {
    overview,
    busy,
    error,
    notice,
    preview,
    source,
    retry,

    switchOff: (off: boolean) =>
      void run(async wanted => {
        const state = await bridge.setModsOff(off)
        if (wanted()) setNotice(describeSwitch(state))
      }),

    showSource: (scope: ModFolderView['scope'], name: string) =>
      void run(async wanted => {
        setSource(null)
        const read = await bridge.readModSource({ scope, agentId, name })
        if (wanted()) setSource(read)
      }),
    closeSource: () => setSource(null),

    chooseFile: () =>
      void run(async wanted => {
        setNotice(null)
        const chosen = await bridge.chooseModFile()
        if (wanted()) setPreview(chosen)
      }),
    confirmImport: ({ token }: ModImportPreview) =>
      void run(async wanted => {
        const { name } = await bridge.confirmModImport(token)
        if (!wanted()) return
        setPreview(null)
        setNotice(
          `Added ${name}. It loads the next time the runtime reads its mods — use Reload below, or restart Tallowmere.`,
        )
      }),
    cancelImport: () => setPreview(null),

    reload: () =>
      void run(async wanted => {
        const { activeId, conversations } = store.getState()
        const conversationId = activeId ?? conversations.find(({ main }) => main)?.id
        if (!conversationId) throw new Error('Open a chat first, so there is a companion to reload for.')
        const result = await bridge.reloadMods(conversationId)
        if (!wanted()) return
        const uncertain = isUncertain(result)
        setNotice(
          result.output ||
            (uncertain
              ? 'Reload may still be running. Wait for the runtime to confirm its status.'
              : 'Asked the runtime to reload.'),
        )
        if (!uncertain && result.success) await loadChatCommands(conversationId)
      }),
  }
}

const isUncertain = ({ uncertain, startedTurn, turnFinished }: CommandResult) =>
  uncertain || (startedTurn && !turnFinished)

function describeSwitch({ reason, variable, needsRestart }: ModsOffState): string {
  if (reason === 'environment')
    return `Mods stay off because ${variable} is set in the environment Tallowmere was started from. Tallowmere doesn't change that variable.`
  return needsRestart ? 'Saved. The runtime is restarting so it takes effect.' : 'Saved.'
}
