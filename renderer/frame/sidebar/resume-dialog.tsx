/*
 * Shows the command that continues a chat in a terminal and copies that same string to the
 * clipboard on request.
 */
import { useState } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { Button } from '../../ui/button.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'

interface ResumeDialogProps {
  conversation: ConversationSummary
  onClose: () => void
}

export function ResumeDialog({ conversation, onClose }: ResumeDialogProps) {
  // Turns true only after the clipboard has taken the text, and stays so until the dialog is
  // mounted anew.
  const [copied, setCopied] = useState(false)
  const command = `letta --conv ${conversation.id}`
  return (
    <Dialog
      open
      onClose={onClose}
      title="Resume in Verur Uzaz"
      description="Run this in a terminal to continue the chat from the command line."
    >
      <div className="flex items-center gap-2">
        <code className="min-w-0 flex-1 select-text break-all rounded-control bg-well px-3 py-2 font-mono text-sm">
          {command}
        </code>
        <Button onClick={() => void navigator.clipboard.writeText(command).then(() => setCopied(true))}>
          {copied ? 'Copied' : 'Copy'}
        </Button>
      </div>
    </Dialog>
  )
}
