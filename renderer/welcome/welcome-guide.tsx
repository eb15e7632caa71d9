/*
 * Opens a dialog for a person who hasn't been welcomed and shows one page of it at a time. The
 * pages share one `Way`: they read it, change it through `go`, which also turns the page, and
 * finish through `end`. Closing the dialog counts as finishing too.
 */
import { type ComponentType, useState } from 'react'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { DialogSheet } from '../ui/overlays/dialog.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { AgentPage } from './companion-pages.tsx'
import { CloudPage, ModelPage } from './connect-pages.tsx'
import { LettaFolderPage } from './letta-folder-page.tsx'
import { OpeningPage } from './opening-page.tsx'
import { ExistingPage, WherePage } from './place-pages.tsx'
import { TipsPage } from './tips-page.tsx'
import { BEGINNING, type PageId, type PageProps, type Way } from './way.ts'

const PAGES: Record<PageId, ComponentType<PageProps>> = {
  welcome: OpeningPage,
  existing: ExistingPage,
  localExisting: LettaFolderPage,
  where: WherePage,
  cloud: CloudPage,
  model: ModelPage,
  agent: AgentPage,
  tips: TipsPage,
}

/** Meets a person at the first start, and leads them to a companion that can answer. */
export function WelcomeGuide() {
  // Before the settings have arrived this is false, so the guide doesn't flash up for somebody
  // already welcomed.
  const isNew = useAppStore(({ settings }) => settings?.welcomed === false)
  const saveSettings = useAppStore(state => state.saveSettings)
  const [way, setWay] = useState(BEGINNING)
  // Whoever has chosen a place counts as welcomed from then on, but the guide isn't over yet.
  const [open, setOpen] = useState(false)
  // Setting state while rendering makes React render again at once, and `!open` keeps that from
  // repeating. From then on `open` holds the dialog, even when `welcomed` turns true halfway.
  if (isNew && !open) setOpen(true)

  // The error is cleared before the change is applied, so any step removes an old message unless
  // it brings a new one.
  const go = (change: Partial<Way>) => setWay(current => ({ ...current, error: null, ...change }))
  const end = () =>
    void saveSettings({ welcomed: true }).then(
      () => setOpen(false),
      failure => go({ error: requestFailure(failure) }),
    )
  const Page = PAGES[way.page]
  return (
    <DialogSheet open={open} onClose={end} size="h-[540px] max-w-xl">
      <Page key={way.page} way={way} go={go} end={end} />
      {way.error && (
        <div className="border-line border-t px-8 py-4">
          <Failure>{way.error}</Failure>
        </div>
      )}
    </DialogSheet>
  )
}
