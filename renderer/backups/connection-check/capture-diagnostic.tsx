/*
 * Lets the user ask for a diagnostic of one agent's connection, then read or copy the result. A
 * click drops the last report and calls the bridge through useWork, which supplies the busy and
 * error values shown here. The resolved report is kept in state, and both the panel and the
 * clipboard text are worded from it by report-text.ts.
 */
import { useState } from 'react'
import type { CaptureDiagnosticReport } from '../../../bridge/records/connection-check.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Disclosure } from '../../ui/disclosure.tsx'
import { announceWords } from '../../ui/keyboard/announce.ts'
import { Failure } from '../../ui/states/failure.tsx'
import { TextLink } from '../../ui/text-link.tsx'
import { useWork } from '../../ui/use-work.ts'
import { NOTE_LIST } from '../notes/notes.tsx'
import { captureDiagnosticText, chatLine, chatsTitle, limitsLine, summaryLine } from './report-text.ts'

/** Runs beside whatever else the tab does: it only reads. */
export function CaptureDiagnostic({ agentId }: { agentId: string }) {
  const bridge = useBridge()
  const { busy, error, run } = useWork()
  // Null before the first check, while one runs and after one that fails, so the copy link and the
  // panel are absent then.
  const [report, setReport] = useState<CaptureDiagnosticReport | null>(null)
  const [isCopied, setCopied] = useState(false)

  function check() {
    // Cleared before the call starts, so that old counts don't stand beside a running check or a
    // new error.
    setReport(null)
    setCopied(false)
    void run(async () => setReport(await bridge.runCaptureDiagnostic(agentId)))
  }
  // The label turns to "Copied" only once the write has resolved; a refused write is swallowed and
  // the label stays as it was.
  const copy = (shown: CaptureDiagnosticReport) =>
    navigator.clipboard.writeText(captureDiagnosticText(shown)).then(
      () => setCopied(true),
      () => {},
    )

  // Stop only asks the bridge to cancel and sets no state itself. A report that still arrives is
  // shown like any other.
  return (
    // No landmark: each companion has one.
    <fieldset
      aria-label="Connection check"
      className="min-w-0 mt-1 flex flex-col gap-2 border-line border-t pt-3 text-sm"
    >
      <div className="flex items-center gap-4">
        <Button small busy={busy} onClick={check}>
          {busy ? 'Checking…' : 'Check what this connection reports'}
        </Button>
        {busy && <TextLink onClick={() => bridge.cancelCaptureDiagnostic().catch(() => {})}>Stop</TextLink>}
        {report && <TextLink onClick={() => copy(report)}>{isCopied ? 'Copied' : 'Copy these counts'}</TextLink>}
      </div>
      <p className="text-hint text-xs leading-normal">
        Counts only, and only when you ask: how many messages of each kind this companion's chats report, how many
        compaction summaries, and whether a chat reports an active context. No message text, prompts, tool details,
        token counts, addresses or identifiers are shown or copied. Nothing is written, sent or scheduled.
      </p>
      {report && <Report report={report} />}
      <Failure>{error}</Failure>
    </fieldset>
  )
}

/**
 * A cancelled or bounded check puts its findings in the warning colour, because they cover only
 * what was read. Findings and chat ids serve as keys, so each must be unique within a report.
 */
const Report = ({ report }: { report: CaptureDiagnosticReport }) => (
  <div className="flex flex-col gap-1.5 rounded-box bg-panel p-3">
    <p role="status" ref={announceWords} className="font-medium">
      {summaryLine(report)}
    </p>
    <ul className={`${NOTE_LIST} ${report.cancelled || report.bounded ? 'text-warn' : 'text-quiet'}`}>
      {report.findings.map(finding => (
        <li key={finding}>{finding}</li>
      ))}
    </ul>
    <Disclosure summary={chatsTitle(report)}>
      {() => (
        <ul className={`${NOTE_LIST} mt-1 ml-4`}>
          {report.chats.map(chat => (
            <li key={chat.chat} className={chat.scan === 'failed' ? 'text-bad' : 'text-quiet'}>
              {chatLine(chat)}
            </li>
          ))}
        </ul>
      )}
    </Disclosure>
    <p className="text-hint text-xs leading-normal">{limitsLine(report.limits)}</p>
  </div>
)
