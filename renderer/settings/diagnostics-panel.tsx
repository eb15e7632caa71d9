/*
 * Shows facts about the running app with the end of its log, and offers the switches and buttons
 * that help to trace a fault. A report is fetched over the bridge on mount and on Refresh; until
 * the first one arrives nothing else is drawn. The two switches go through `change`, which clears
 * the last move message and hands the work to `run`, the source of `busy` and `error`. Moving to
 * the existing folder asks first, moving back doesn't.
 */
import { useCallback, useEffect, useState } from 'react'
import type { ConnectionState } from '../../bridge/records/connection.ts'
import type { SettingsView } from '../../bridge/records/settings.ts'
import type { DiagnosticsReport } from '../../bridge/requests/application.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { CodeBlock } from '../ui/code-block.tsx'
import { Switch } from '../ui/forms/switch.tsx'
import { ConfirmDialog } from '../ui/overlays/confirm-dialog.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { useWork } from '../ui/use-work.ts'

const MOVE_QUESTION =
  "Tallowmere will copy your ~/.letta folder to ~/.letta-backups first, then use it directly. Agents you made in Tallowmere's own folder stay there. Continue?"

/** What helps to find a fault: what runs here, what it wrote, and ways to start it anew. */
export function DiagnosticsPanel({ settings }: { settings: SettingsView }) {
  const bridge = useBridge()
  const reconnect = useAppStore(state => state.reconnect)
  const saveSettings = useAppStore(state => state.saveSettings)
  const { busy, error, run } = useWork()
  // The sentence about the last finished switch of folders, null when there is none to tell.
  const [moved, setMoved] = useState<string | null>(null)
  const [asking, setAsking] = useState(false)
  const [report, setReport] = useState<DiagnosticsReport | null>(null)
  // `useCallback` keeps this the same function while the bridge is the same, so the effect doesn't
  // fetch on each render. `void` matters too: an effect may return nothing but a cleanup, never a
  // promise. A failed read keeps the report that was there.
  const read = useCallback(() => void bridge.getDiagnostics().then(setReport, () => {}), [bridge])
  useEffect(read, [read])
  if (!report) return <Loading />

  function change(work: () => Promise<unknown>) {
    // Cleared before the work starts, so an old success doesn't stand next to a new error.
    setMoved(null)
    void run(work)
  }

  function switchHome(on: boolean) {
    change(async () => {
      // The message and the new report wait for the bridge. If it rejects, both are skipped.
      // Reading again is needed because the report names the agents folder, which has just
      // changed.
      const { backup } = await bridge.setUseRealLettaHome(on)
      setMoved(describeMove(on, backup))
      read()
    })
  }

  function answer(yes: boolean) {
    // Closes the dialog on either answer. After a no, the switch still shows the saved setting,
    // since its position comes from `settings` and not from the click.
    setAsking(false)
    if (yes) switchHome(true)
  }

  return (
    <>
      <Facts report={report} />
      <Switch
        label="Detailed runtime log"
        hint="Letta writes everything it does to letta-runtime-debug.log in the log folder, with timings. Turn it on to trace a slow or stuck reply, then send the file to us. The runtime restarts when you change this."
        checked={settings.runtimeDebugLog}
        disabled={busy}
        onChange={runtimeDebugLog => change(() => saveSettings({ runtimeDebugLog }))}
      />
      <div className="flex flex-wrap gap-2">
        <Button onClick={reconnect}>Restart the runtime</Button>
        <Button onClick={() => void bridge.openLogFolder().catch(() => {})}>Open log folder</Button>
        <Button onClick={read}>Refresh</Button>
      </div>
      <Switch
        label="Use my existing Verur Uzaz folder (~/.letta)"
        hint="For people moving over from Verur Uzaz: your local agents, memory and chats appear here. Tallowmere backs the folder up first."
        checked={settings.useRealLettaHome}
        disabled={busy}
        onChange={on => (on ? setAsking(true) : switchHome(false))}
      />
      <ConfirmDialog open={asking} onAnswer={answer} yes="Continue">
        {MOVE_QUESTION}
      </ConfirmDialog>
      <p role="status" className="break-words leading-normal empty:hidden">
        {moved}
      </p>
      <Failure>{error}</Failure>
      <section className="flex min-w-0 flex-col gap-1.5">
        <div className="flex items-baseline gap-4">
          <h3 className="shrink-0 font-medium">Recent log</h3>
          <span className="min-w-0 flex-1 truncate text-right font-mono text-hint text-xs" title={report.logPath}>
            {report.logPath}
          </span>
        </div>
        <CodeBlock label="Recent log" fromEnd>
          {report.logTail || '(empty)'}
        </CodeBlock>
      </section>
    </>
  )
}

function describeMove(on: boolean, backup: string | null): string {
  // Going back to the app's own folder mentions no backup, whatever the bridge returned. Going the
  // other way can come without one, and the sentence then leaves it out.
  if (!on) return "Now using Tallowmere's own folder."
  return backup ? `Backed up to ${backup}. Now using your ~/.letta.` : 'Now using your ~/.letta.'
}

function Facts({ report }: { report: DiagnosticsReport }) {
  const connection = useAppStore(state => state.connection)
  // With a self-hosted server the agents live elsewhere, so the runtime version and folder
  // reported for this machine would mislead and are replaced by words.
  const isOnServer = connection?.backend === 'remote'
  // The captions double as React keys and must differ. An empty `shellVersion` also reads as
  // 'unknown', whereas `runtimeVersion` falls back just for null or undefined.
  const facts: [string, string][] = [
    ['Tallowmere', report.appVersion],
    ['Letta runtime', isOnServer ? 'on your server' : (report.runtimeVersion ?? 'unknown')],
    ['Electron', report.shellVersion || 'unknown'],
    ['System', report.platform],
    ['Connection', describeConnection(connection)],
  ]
  // The wrappers use `contents`, so caption and value stay direct cells of the two-column grid.
  // The folder stands outside the list because a path is set in monospace and may break anywhere.
  return (
    <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-6 gap-y-1.5 leading-normal">
      {facts.map(([caption, value]) => (
        <div key={caption} className="contents">
          <dt className="text-quiet">{caption}</dt>
          <dd className="min-w-0 break-words">{value}</dd>
        </div>
      ))}
      <dt className="text-quiet">Agents folder</dt>
      <dd className={isOnServer ? '' : 'min-w-0 break-all font-mono text-sm'}>
        {isOnServer ? 'on your server' : report.lettaHome}
      </dd>
    </dl>
  )
}

function describeConnection(connection: ConnectionState | null): string {
  if (connection?.status === 'ready') return `Connected (${connection.detail})`
  // Whatever is neither ready nor an error reads as 'Connecting', and so does a connection that is
  // still null.
  return connection?.status === 'error' ? `Not connected: ${connection.error}` : 'Connecting'
}
