/*
 * Shows one tool request on a single line, with a summary of its input, and passes the person's
 * Allow or Deny to its parent. It keeps no state of its own: whether an answer is on its way and
 * what went wrong both come in as props.
 */
import type { ApprovalRequest } from '../../bridge/records/chat.ts'
import type { ApprovalDecision } from '../../bridge/requests/chat.ts'
import { Button } from '../ui/button.tsx'
import { toolSummary } from './tool-wording.ts'

interface ApprovalPanelProps {
  request: ApprovalRequest
  /** How many more wait behind it. */
  queued: number
  /** The working folder, which shortens the paths shown. */
  cwd: string
  /**
   * Disables both buttons, so that no second answer is given while the first is on its way.
   */
  sending: boolean
  error?: string | null
  onDecide: (decision: ApprovalDecision) => void
}

/** A tool that waits for the person's word. */
export function ApprovalPanel({ request, sending, error, onDecide }: ApprovalPanelProps) {
  return (
    <div className="flex items-center gap-2 rounded-sheet border border-line-strong bg-card px-4 py-3 shadow-lifted">
      <span className="min-w-0 flex-1 truncate">
        Wants to use {request.toolName}: {toolSummary(request.input)}
        {error && <span className="text-bad"> {error}</span>}
      </span>
      <Button small look="first" disabled={sending} onClick={() => onDecide({ behavior: 'allow' })}>
        Allow
      </Button>
      <Button small disabled={sending} onClick={() => onDecide({ behavior: 'deny' })}>
        Deny
      </Button>
    </div>
  )
}
