/*
 * Shows what the runtime itself reports about mods, as three separate sections: the slash commands
 * it has loaded, what it offers to a mod, and the problems it recorded. All of the data arrives
 * through props from one overview, and nothing is fetched or stored here. The one action,
 * reloading, is passed back to the caller. The texts spell out what a report doesn't cover, so
 * that an empty list isn't taken as proof that nothing is loaded.
 */
import type { ModDiagnostics, ModsOverview } from '../../../bridge/requests/mods.ts'
import { Button } from '../../ui/button.tsx'
import { counted } from '../../ui/counted.ts'
import { Section } from '../../ui/layout/section.tsx'
import { whenText } from './mod-wording.ts'

interface AdvertisedCommandsProps {
  overview: ModsOverview
  busy: boolean
  /**
   * Called without arguments; the caller has to know which chat the reload is for.
   */
  onReload: () => void
}

export function AdvertisedCommands({ overview, busy, onReload }: AdvertisedCommandsProps) {
  // Three cases are kept apart. Without advertised there is either an error or the text that
  // nothing was asked yet. With an empty command list the time of the answer is given. Otherwise
  // the commands are listed. advertisedError is shown only while advertised is missing, so an
  // error that came along with a list would not appear.
  const { advertised, advertisedError } = overview
  return (
    <Section
      title="What the runtime has loaded"
      lead="The runtime only tells Tallowmere about the slash commands a mod registered — not its tools, hooks or permission checks, and not which file each one came from. A file listed above with no command here may still have loaded and be doing something."
    >
      {!advertised && <p>{advertisedError ?? 'Not asked yet.'}</p>}
      {advertised?.commands.length === 0 && <p>No mod commands, as of {whenText(advertised.asOf)}.</p>}
      <ul className="flex flex-col gap-1 empty:hidden">
        {advertised?.commands.map(({ id, argument, description }) => (
          <li key={id}>
            <span className="font-mono text-sm">
              /{id}
              {argument && <span className="text-quiet"> {argument}</span>}
            </span>{' '}
            {description}
          </li>
        ))}
      </ul>
      <Button className="self-start" disabled={busy} onClick={onReload}>
        Reload mods
      </Button>
      <p className="text-quiet text-sm">
        This is the runtime's own reload: settings, this computer's mods, the open companion's mods and its secrets, all
        together. It needs the chat to be idle, and it can't turn mods back on if they are off.
      </p>
    </Section>
  )
}

const yesOrNo = (offered: boolean) => (offered ? 'yes' : 'no')

/**
 * Each capability has two independent answers, one for mods in this computer's folder and one for
 * mods of a companion, so a row can read "this computer: yes · a companion's: no".
 */
export const Capabilities = ({ capabilities }: { capabilities: ModsOverview['capabilities'] }) => (
  <Section
    title="What a mod is offered here"
    lead={`What this runtime advertises to a mod. It isn't a guarantee, and it isn't a sandbox: a "no" means the matching call does nothing, not that the mod is prevented from doing it another way.`}
  >
    <ul className="flex flex-col divide-y divide-line">
      {capabilities.map(({ id, name, machine, agent }) => (
        <li key={id} className="flex flex-wrap gap-x-4 py-1.5">
          <span className="min-w-0 flex-1">{name}</span>
          <span className="text-quiet text-sm">
            this computer: {yesOrNo(machine)} · a companion's: {yesOrNo(agent)}
          </span>
        </li>
      ))}
    </ul>
    <p className="text-quiet text-sm">
      Panels are off, so mods can't draw anything in Tallowmere yet. Side panels and pop-outs are a separate piece of
      work.
    </p>
  </Section>
)

/**
 * The totals come from the report's own errors and warnings, not from counting entries, so the two
 * must agree in the data. A generatedAt of 0 is shown as "unknown". Any severity other than
 * "error" gets the warning colour, and an entry without a hint simply has no such line.
 */
export const RecordedProblems = ({ report }: { report: ModDiagnostics }) => (
  <Section title="Problems the runtime recorded">
    <p className="break-all font-mono text-sm">{report.path}</p>
    <p className="text-quiet">
      Written {whenText(report.generatedAt)} · {counted(report.errors, 'error')}, {counted(report.warnings, 'warning')}.
      A mod that loaded cleanly leaves nothing here, and this file doesn't cover every companion, so it isn't a list of
      what's loaded.
    </p>
    <ul className="flex flex-col divide-y divide-line">
      {report.entries.map((problem, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list is only ever replaced as a whole, and may repeat itself
        <li key={index} className="py-2">
          <p className="text-sm">
            <span className={problem.severity === 'error' ? 'text-bad' : 'text-warn'}>{problem.severity}</span>
            <span className="text-quiet"> · {problem.phase} </span>
            <span className="break-all font-mono">{problem.modPath}</span>
          </p>
          <p className="whitespace-pre-wrap break-words">{problem.message}</p>
          {problem.hint && <p className="break-words text-quiet">{problem.hint}</p>}
        </li>
      ))}
    </ul>
  </Section>
)
