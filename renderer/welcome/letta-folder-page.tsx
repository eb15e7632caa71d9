/*
 * Offers to switch to the person's own Letta folder, and shows how that went. One button serves
 * both steps: it starts the switch, and once the store's settings say that the folder is in use,
 * it leads on to the agents. The hook below does the work and puts the new settings into the
 * store, which is what turns the button.
 */
import { useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { GuidePage } from './guide-page.tsx'
import { Points } from './points.tsx'
import type { PageProps } from './way.ts'

/** Lets Tallowmere use the folder in which the person's other Letta programs keep their agents. */
export function LettaFolderPage({ go }: PageProps) {
  // Both must hold: with another backend the folder setting alone doesn't count, and the button
  // still offers the switch.
  const switched = useAppStore(({ settings }) => settings?.backend === 'local' && settings.useRealLettaHome)
  const { busy, notice, switchFolder } = useFolderSwitch()
  return (
    <GuidePage
      title="Use your Verur Uzaz folder"
      description="Tallowmere normally keeps its own Letta folder, so it can never change yours. To see the agents you made in Verur Uzaz or Letta Desktop, it can use your folder (~/.letta) instead. It makes a backup copy first."
      busy={busy}
      onBack={() => go({ page: 'existing' })}
      actions={
        <Button look="first" busy={busy} onClick={() => (switched ? go({ page: 'agent' }) : void switchFolder())}>
          {busy ? 'Backing up…' : switched ? 'Continue' : 'Use my Verur Uzaz folder'}
        </Button>
      }
    >
      <Points>
        <li>Your agents, their memory and your chats appear here, the same ones Verur Uzaz sees.</li>
        <li>
          If a Telegram or Discord bot runs in Verur Uzaz, keep it running in one place only: two apps answering the
          same bot clash.
        </li>
        <li>You can switch back any time in Settings → Diagnostics.</li>
      </Points>
      {notice && (
        <div ref={bringIntoView}>
          <InlineNotice>{notice}</InlineNotice>
        </div>
      )}
    </GuidePage>
  )
}

/**
 * React calls this with the element when the notice appears and with null when it goes. Defined
 * outside the component it stays the same function, so a redraw doesn't scroll again.
 */
const bringIntoView = (notice: HTMLElement | null) => notice?.scrollIntoView({ block: 'nearest' })

function useFolderSwitch() {
  const bridge = useBridge()
  const backend = useAppStore(state => state.settings?.backend)
  const saveSettings = useAppStore(state => state.saveSettings)
  const handleEvent = useAppStore(state => state.handleEvent)
  const [busy, setBusy] = useState(false)
  const [notice, setNotice] = useState<string | null>(null)

  async function switchFolder() {
    setBusy(true)
    setNotice(null)
    try {
      // The backend is saved first; if that fails, the folder setting isn't touched.
      if (backend !== 'local') await saveSettings({ backend: 'local' })
      const { backup } = await bridge.setUseRealLettaHome(true)
      // The way on is open at once, and not only when the runtime has come back.
      handleEvent({ type: 'settings.updated', settings: await bridge.getSettings() })
      setNotice(backup ? `Done. Your folder was backed up to ${backup} first.` : 'Done.')
    } catch (failure) {
      setNotice(requestFailure(failure))
    }
    // Reached after a failure too, since the catch above ends in a notice, so the button can be
    // used for another try.
    setBusy(false)
  }

  return { busy, notice, switchFolder }
}
