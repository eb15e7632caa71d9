/*
 * Gives the mods screen its state and its actions. The actions that change or read something pass
 * through `run`, which takes one at a time and reads the overview again once the step is done.
 * What the steps bring back lands in a notice, an import preview or an opened source. An import
 * takes two of them: choosing a file gives a preview, and confirming sends back the token of that
 * preview.
 */
import { useRef, useState } from 'react'
import type { CommandResult } from '../../../bridge/requests/commands.ts'
import type { ModFolderView, ModImportPreview, ModSourceView, ModsOffState } from '../../../bridge/requests/mods.ts'
import { useAppStore, useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { useWork } from '../../ui/use-work.ts'

/** What the mods screen holds and does. One step runs at a time, and the overview is read again after each. */
export function useMods(agentId: string | null) {
  const bridge = useBridge()
  const store = useStoreApi()
  const loadChatCommands = useAppStore(state => state.loadChatCommands)
  // Without a runtime too: a mod may be what stops it, and is switched off here.
  const reading = useReading(String(agentId), () => bridge.getModsOverview(agentId), { alsoOffline: true })
  const work = useWork()
  const [notice, setNotice] = useState<string | null>(null)
  const [preview, setPreview] = useState<ModImportPreview | null>(null)
  const [source, setSource] = useState<ModSourceView | null>(null)
  // A ref, because it changes at once. Two clicks before the next render would both still see the
  // old `busy`.
  const locked = useRef(false)

  async function run(step: () => Promise<void>): Promise<void> {
    if (locked.current) return
    locked.current = true
    // A step that throws skips the reading after it.
    await work.run(async () => {
      await step()
      await reading.read()
    })
    locked.current = false
  }

  return {
    overview: reading.value,
    busy: work.busy || (reading.busy && reading.value === null),
    error: work.error ?? reading.error,
    notice,
    preview,
    source,
    retry: () => void reading.read(),

    switchOff: (off: boolean) =>
      void run(async () => {
        setNotice(describeSwitch(await bridge.setModsOff(off)))
      }),

    showSource: (scope: ModFolderView['scope'], name: string) =>
      void run(async () => {
        // Emptied first, so that a failed read doesn't leave the source of another mod on show.
        setSource(null)
        setSource(await bridge.readModSource({ scope, agentId, name }))
      }),
    closeSource: () => setSource(null),

    chooseFile: () =>
      void run(async () => {
        setNotice(null)
        setPreview(await bridge.chooseModFile())
      }),
    confirmImport: ({ token }: ModImportPreview) =>
      void run(async () => {
        // The preview closes only after this has succeeded, so a refused import stays open and can
        // be confirmed again or cancelled.
        const { name } = await bridge.confirmModImport(token)
        setPreview(null)
        setNotice(
          `Added ${name}. It loads the next time the runtime reads its mods — use Reload below, or restart Tallowmere.`,
        )
      }),
    cancelImport: () => setPreview(null),

    reload: () =>
      void run(async () => {
        // Read when the step runs, so it is the chat open at that moment. With no open chat the
        // main one is taken; with neither, the throw ends the step before the bridge is asked.
        const { activeId, conversations } = store.getState()
        const conversationId = activeId ?? conversations.find(({ main }) => main)?.id
        if (!conversationId) throw new Error('Open a chat first, so there is a companion to reload for.')
        const result = await bridge.reloadMods(conversationId)
        const uncertain = isUncertain(result)
        setNotice(
          result.output ||
            (uncertain
              ? 'Reload may still be running. Wait for the runtime to confirm its status.'
              : 'Asked the runtime to reload.'),
        )
        // Commands are loaded again only after a reload that is known to have succeeded.
        if (!uncertain && result.success) await loadChatCommands(conversationId)
      }),
  }
}

/**
 * A turn that started and hasn't finished counts too: `startedTurn` true with `turnFinished` false
 * is uncertain, even where `uncertain` itself is not set.
 */
const isUncertain = ({ uncertain, startedTurn, turnFinished }: CommandResult) =>
  uncertain || (startedTurn && !turnFinished)

function describeSwitch({ reason, variable, needsRestart }: ModsOffState): string {
  if (reason === 'environment')
    return `Mods stay off because ${variable} is set in the environment Tallowmere was started from. Tallowmere doesn't change that variable.`
  return needsRestart ? 'Saved. The runtime is restarting so it takes effect.' : 'Saved.'
}
