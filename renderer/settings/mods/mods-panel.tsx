/*
 * Puts the mods page together from what useMods holds: the overview, a busy flag, the last notice
 * or error, and an open import preview or file source. ModsPanel restarts everything under a key
 * when the owner changes, and CompanionMods calls useMods once and hands its actions down.
 * Overview then lays out the switch, the folders and the runtime's reports. Results appear near
 * the top while the preview and source open at the end, so both bring themselves into view.
 */
import type { ReactNode } from 'react'
import type { ModsOverview } from '../../../bridge/requests/mods.ts'
import { ownerOf } from '../../store/connection/backend-identity.ts'
import { isReady } from '../../store/sending/queue-holds.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Lead } from '../../ui/layout/prose.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { ModFolder } from './mod-folder.tsx'
import { AdvertisedCommands, Capabilities, RecordedProblems } from './mod-reports.tsx'
import { ImportPreview, SourceView } from './mod-source.tsx'
import { ModsSwitch } from './mods-switch.tsx'
import { useMods } from './use-mods.ts'

/** The runtime's own extensions, as files and as the runtime reports them. Begins anew with every companion. */
export function ModsPanel() {
  const agentId = useAppStore(state => state.agentId)
  // A new key throws away the old component with its state, so an overview, preview or message of
  // one companion or connection isn't shown under another.
  return <CompanionMods key={useAppStore(ownerOf)} agentId={agentId} />
}

function CompanionMods({ agentId }: { agentId: string | null }) {
  const mods = useMods(agentId)
  // Retry appears only when there is no overview and nothing is running, as after a failed first
  // read. If a later step fails while an overview is held, the page stays and the error stands
  // above it. Notice and error are keyed by their text, so a different message is mounted anew and
  // scrolled to, while an unchanged one stays where it is.
  const { overview, busy, notice, error, preview, source } = mods
  return (
    <>
      <Working busy={busy} />
      <Lead>
        Mods are Verur Uzaz's own extensions: small files the runtime loads, which can add tools, slash commands, hooks
        into replies, and permission checks. Tallowmere reads them here and shows them; only the runtime runs them.
      </Lead>
      <InlineNotice kind="warning">
        <strong className="font-semibold">A mod is fully trusted code.</strong> When the runtime loads one it runs that
        file with the same access the runtime itself has: your files, your network, your programs. There is no sandbox
        and no permission prompt for the mod file itself. Only add mods you have read, or that come from someone you
        trust with all of that.
      </InlineNotice>
      {notice && (
        <Outcome key={notice}>
          <InlineNotice>{notice}</InlineNotice>
        </Outcome>
      )}
      {error && (
        <Outcome key={error}>
          <Failure>{error}</Failure>
        </Outcome>
      )}
      {!overview && !busy && (
        <Button className="self-start" onClick={mods.retry}>
          Retry
        </Button>
      )}
      {overview && <Overview overview={overview} mods={mods} agentId={agentId} />}
      {preview && (
        <ImportPreview preview={preview} busy={busy} onConfirm={mods.confirmImport} onCancel={mods.cancelImport} />
      )}
      {source && <SourceView view={source} onClose={mods.closeSource} />}
    </>
  )
}

/** Stands beside the heading, where it moves nothing when it comes and goes. */
const Working = ({ busy }: { busy: boolean }) => (
  <div role="status" className="relative -mb-6">
    {busy && (
      <p className="absolute right-0 bottom-full flex items-center gap-2 pb-4 text-quiet">
        <Spinner size={14} />
        Working…
      </p>
    )}
  </div>
)

/** Comes into view: the step may have been taken at the end of this long page. */
const Outcome = ({ children }: { children: ReactNode }) => (
  <div ref={bringIntoView} className="scroll-my-6">
    {children}
  </div>
)

/**
 * "nearest" leaves the page alone when the message is already in view. The function is defined
 * once, so a mere new render doesn't scroll again.
 */
const bringIntoView = (outcome: HTMLElement | null) => outcome?.scrollIntoView({ block: 'nearest' })

interface OverviewProps {
  overview: ModsOverview
  /**
   * Taken from the hook itself, so the actions used here follow its signature without a second
   * declaration.
   */
  mods: ReturnType<typeof useMods>
  agentId: string | null
}

function Overview({ overview, mods, agentId }: OverviewProps) {
  // The machine folder is always there, while agent may be null. In that case the text names the
  // first reason that applies: the runtime isn't ready, no companion is open, or the companion has
  // no mods folder.
  const { machine, agent, executionComputer } = overview
  // One flag serves the whole page: while any step runs, the buttons that read, add or reload are
  // disabled together.
  const { busy } = mods
  const ready = useAppStore(isReady)
  // Affects just the title of the first folder. Whether a file can be added there depends on the
  // folder itself, which must be inspectable and not read-only; a companion's folder gets no onAdd
  // and so never has that button.
  const isOnServer = useAppStore(({ connection }) => connection?.backend === 'remote')
  return (
    <div className="flex flex-col gap-8">
      <ModsSwitch off={overview.off} busy={busy} onChange={mods.switchOff} />
      {executionComputer && (
        <InlineNotice>
          This Cloud connection runs tools on <strong className="font-semibold">{executionComputer}</strong>. That
          computer loads its own mods, and Tallowmere can neither list nor run them from here.
        </InlineNotice>
      )}
      <ModFolder
        title={isOnServer ? 'Your server' : 'This computer'}
        folder={machine}
        busy={busy}
        onShow={mods.showSource}
        onAdd={machine.inspectable && !machine.readOnly ? mods.chooseFile : undefined}
      />
      {agent ? (
        <ModFolder title="This companion" folder={agent} busy={busy} onShow={mods.showSource} />
      ) : (
        <Lead>
          {!ready
            ? "This companion's mods are shown once the runtime is connected."
            : agentId
              ? 'This companion has no mods folder. One appears when its memory is live and a mods folder exists in it.'
              : 'Open a companion to see the mods that belong to it.'}
        </Lead>
      )}
      <AdvertisedCommands overview={overview} busy={busy} onReload={mods.reload} />
      <Capabilities capabilities={overview.capabilities} />
      {overview.diagnostics && <RecordedProblems report={overview.diagnostics} />}
    </div>
  )
}
