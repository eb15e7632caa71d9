/*
 * Works out an upgraded prompt from the stored one and, if there is a difference, shows both texts
 * and asks for consent. After the tick and the button, the host is asked through
 * `onMutationStart`, the old and new text go to the bridge, and the outcome returns to the host as
 * restored or uncertain. The host's part is to read the prompt again; this panel only keeps the
 * tick, the error and the backup path.
 */
import { useEffect, useState } from 'react'
import { upgradeCompanionPrompt } from '../../../../bridge/companion-prompt.ts'
import { requestFailure } from '../../../store/request-failure.ts'
import { useBridge } from '../../../store/use-app-store.tsx'
import { Button } from '../../../ui/button.tsx'
import { Checkbox } from '../../../ui/forms/checkbox.tsx'
import { announceWords } from '../../../ui/keyboard/announce.ts'
import { Note } from '../../../ui/layout/prose.tsx'
import { Section } from '../../../ui/layout/section.tsx'
import { Failure } from '../../../ui/states/failure.tsx'
import { useIsShown } from '../../../ui/use-is-shown.ts'
import { PromptText } from '../../prompt-text.tsx'

interface PromptRepairPanelProps {
  agentId: string
  /** As it is stored. */
  system: string | null
  /** The prompt may not be changed now. An upgrade that runs stays on show. */
  blocked: boolean
  /** Asked just before the request is sent; false calls it off. */
  onMutationStart: () => boolean
  /**
   * True from the sending of the request until the host has dealt with the outcome, and false
   * again when the panel goes away.
   */
  onBusyChange: (busy: boolean) => void
  /**
   * Awaited, so the panel stays busy until this has finished.
   */
  onRestored: (backupPath: string) => Promise<void>
  /** Whether the prompt changed isn't known. */
  onRestoreUncertain: (message: string) => Promise<void>
}

/** Offers the technical part of this release to a companion with an older one. Nothing changes unread. */
export function PromptRepairPanel(props: PromptRepairPanelProps) {
  const { agentId, system } = props
  const proposal = system === null ? null : upgradeCompanionPrompt(system)
  // There is nothing to offer without a stored prompt, without a proposal, or when the proposal is
  // the same text.
  if (system === null || proposal === null || proposal === system) return null
  // Another prompt begins anew, and drops the answer about the one before.
  return <Upgrade key={`${agentId} ${system}`} {...props} system={system} proposal={proposal} />
}

/**
 * PromptRepairPanel has ruled out null by now, so both texts are plain strings here.
 */
interface UpgradeProps extends PromptRepairPanelProps {
  system: string
  proposal: string
}

function Upgrade({ agentId, system, proposal, blocked, ...host }: UpgradeProps) {
  const { onMutationStart, onBusyChange, onRestored, onRestoreUncertain } = host
  const bridge = useBridge()
  // Consent counts for one attempt: a failure takes the tick away, and trying again needs a new
  // one.
  const [confirmed, setConfirmed] = useState(false)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [backupPath, setBackupPath] = useState<string | null>(null)
  const isShown = useIsShown()

  // The cleanup also reports false, or a host would stay busy when the panel is removed in the
  // middle of a request. The effect runs again for a new `onBusyChange`, so the host does well to
  // pass a stable function.
  useEffect(() => {
    onBusyChange(busy)
    return () => onBusyChange(false)
  }, [busy, onBusyChange])

  async function upgrade() {
    // `onMutationStart` comes last because it may lock the prompt at the host. Asked earlier, it
    // could leave a lock behind for a request that is never sent.
    if (!confirmed || blocked || busy || !onMutationStart()) return
    setBusy(true)
    setError(null)
    // Both handlers go into one `then`, so an error thrown while the host handles a success isn't
    // reported as a failed upgrade.
    await bridge.restoreCompanionPrompt(agentId, system, proposal, true).then(succeeded, failed)
    setBusy(false)
  }

  // An answer that comes after the panel has gone is dropped. The path is set before the host is
  // awaited, so it can be seen while the prompt is read again.
  async function succeeded({ backupPath }: { backupPath: string }) {
    if (!isShown()) return
    setBackupPath(backupPath)
    await onRestored(backupPath)
  }

  // A failure doesn't prove that the prompt is unchanged, since the request may have taken effect
  // before the error. The host is therefore told that the outcome is uncertain.
  async function failed(failure: unknown) {
    if (!isShown()) return
    const message = requestFailure(failure)
    setError(message)
    setConfirmed(false)
    await onRestoreUncertain(message)
  }

  // Starting the upgrade can itself make the host block the prompt, so a panel with a running
  // request stays. While hidden it remains mounted and keeps its error.
  if (blocked && !busy) return null
  // After a success the checkbox and both buttons stay disabled; only another prompt or agent, by
  // way of the key, starts over.
  const isDone = backupPath !== null
  return (
    <Section
      title="Update Companion technical instructions"
      lead="Review the complete old and proposed prompts below. Only the technical portion changes; your personal wording stays exactly where it is. Existing persona, human and relationship memory will not be changed or duplicated."
    >
      <p className="leading-normal">
        This remains Tallowmere’s full custom Companion prompt, not Letta’s managed default. Future technical updates
        require explicit review.
      </p>
      <Prompt title="Current full prompt (will be backed up)">{system}</Prompt>
      <Prompt title="Proposed full Companion prompt">{proposal}</Prompt>
      <Note>
        The old prompt is backed up in this agent’s private authored memory: a new folder index for v2, or a reference
        file for v1. Large prompts use ordered archive parts with exact reconstruction instructions and an integrity
        hash in that index. No shared memory is used. Keep this agent idle and stop other clients. These steps are not
        atomic; a failed upgrade may leave a backup. Memory limits can block the upgrade before the prompt changes.
      </Note>
      <Checkbox
        label="I reviewed both prompts, paused this agent on other devices, and approve this technical update"
        checked={confirmed}
        onChange={setConfirmed}
        disabled={busy || isDone}
      />
      <div className="flex flex-wrap gap-2">
        <Button look="first" busy={busy} disabled={!confirmed || isDone} onClick={upgrade}>
          {busy ? 'Updating…' : 'Confirm and update Companion instructions'}
        </Button>
        <Button
          look="plain"
          disabled={busy || isDone}
          onClick={() => {
            // Cancelling withdraws the consent and the error, but the panel and both texts stay.
            setConfirmed(false)
            setError(null)
          }}
        >
          Cancel update
        </Button>
      </div>
      <Failure>{error}</Failure>
      {isDone && (
        <p role="status" ref={announceWords} className="wrap-anywhere text-good leading-normal">
          Updated Companion technical instructions. Personal wording and existing memory were preserved. Private
          same-agent backup: {backupPath}.
        </p>
      )}
    </Section>
  )
}

/**
 * Open from the start, so both texts can be read without a click; the title also labels the text
 * itself.
 */
const Prompt = ({ title, children }: { title: string; children: string }) => (
  <details open>
    <summary className="mb-1.5 font-medium">{title}</summary>
    <PromptText label={title}>{children}</PromptText>
  </details>
)
