/*
 * Binds a text field to the draft that the store keeps for the open chat, so that the text doesn't
 * hang on this component staying mounted. Typing writes to the store, and Enter and the button
 * hand the same draft to send.
 */
import type { KeyboardEvent } from 'react'
import { composerKey } from '../store/composer.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'

/** Where the person writes to the companion of the open chat. */
export function Composer({ disabled }: { disabled: boolean }) {
  const name = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.name ?? 'your companion')
  const draft = useAppStore(state => state.drafts[composerKey(state)] ?? '')
  const setDraft = useAppStore(state => state.setDraft)
  const send = useAppStore(state => state.send)
  function onKeyDown(event: KeyboardEvent) {
    // Shift+Enter is left to make a new line. While an input method composes, Enter confirms the
    // characters, and sending then would cut a word in half.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send(draft)
  }
  return (
    <div data-tour="composer" className="flex items-end gap-2">
      <textarea
        aria-label={`Write to ${name}`}
        placeholder={`Write to ${name}`}
        disabled={disabled}
        rows={2}
        value={draft}
        onChange={event => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        className="min-w-0 flex-1 resize-none rounded-sheet border border-line-strong bg-card px-4 py-3 shadow-lifted placeholder:text-hint focus:border-accent focus:outline-none"
      />
      <Button look="first" disabled={disabled} onClick={() => void send(draft)}>
        Send
      </Button>
    </div>
  )
}
