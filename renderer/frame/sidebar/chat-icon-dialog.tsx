/*
 * Lets the person pick or type one symbol as a chat's icon, or take the icon away. Suggestions and
 * field write to the same text, which is also kept outside the dialog under `keptAs`. The caller
 * does the saving through `onSave`; the dialog waits for it, closes on success, and stays open
 * with the text on failure.
 */
import { useState } from 'react'
import { validChatIcon } from '../../../bridge/chat/chat-icon.ts'
import { Button } from '../../ui/button.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { arrowList } from '../../ui/keyboard/arrow-list.ts'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { useKeptText } from '../../ui/use-kept-form.ts'

const SYMBOLS = ['💬', '🌱', '🏡', '✨', '❤️', '📚', '🎨', '🎵', '🌙', '☀️', '🌈', '⭐', '◆', '●', '▲', '✦']

interface ChatIconDialogProps {
  /** The chat's, as it is shown. */
  title: string
  icon: string | null
  /** Under which key what is chosen is kept when the dialog gives way. */
  keptAs: string
  /** Settles when it is saved; null takes the icon away. */
  onSave: (icon: string | null) => Promise<void>
  onClose: () => void
}

export function ChatIconDialog({ title, icon, keptAs, onSave, onClose }: ChatIconDialogProps) {
  const kept = useKeptText(keptAs)
  // A kept text goes before the chat's icon, so that an unfinished choice comes back. An empty
  // kept text counts as none.
  const [text, setText] = useState(kept.text || (icon ?? ''))
  const [saving, setSaving] = useState(false)
  const [failed, setFailed] = useState(false)
  const valid = validChatIcon(text)

  function change(text: string) {
    setText(text)
    kept.write(text)
  }
  // Ends the choice for good: what was kept is forgotten. When the dialog only gives way,
  // `onClose` is called without this, and the text is there at the next opening.
  function close() {
    kept.write('')
    onClose()
  }

  // Null goes through without a look at the text, so the icon can be reset while something invalid
  // stands in the field.
  async function save(chosen: string | null) {
    setSaving(true)
    setFailed(false)
    try {
      await onSave(chosen)
      // `saving` stays true here, since the dialog is to go away; only a failure frees the buttons
      // again.
      close()
    } catch {
      setFailed(true)
      setSaving(false)
    }
  }

  return (
    <Dialog
      open
      onClose={close}
      onGivingWay={onClose}
      busy={saving}
      width="small"
      title="Choose chat icon"
      description={`An optional emoji or symbol for ${title}. This does not change its title.`}
      actions={
        <>
          <Button look="plain" disabled={saving} onClick={() => void save(null)} className="mr-auto">
            Reset icon
          </Button>
          <Button look="plain" disabled={saving} onClick={close}>
            Cancel
          </Button>
          <Button look="first" disabled={saving || !valid} onClick={() => void save(text)}>
            {saving ? 'Saving…' : 'Save'}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <fieldset ref={arrowList} aria-label="Suggested symbols" className="grid grid-cols-8 gap-1">
          {SYMBOLS.map(symbol => (
            <button
              key={symbol}
              type="button"
              aria-label={`Choose ${symbol}`}
              aria-pressed={text === symbol}
              disabled={saving}
              onClick={() => change(symbol)}
              className="grid h-10 place-items-center rounded-control border border-transparent text-xl transition-colors enabled:hover:bg-hover aria-pressed:border-accent aria-pressed:bg-chosen"
            >
              {symbol}
            </button>
          ))}
        </fieldset>
        <Field
          label="Custom emoji or symbol"
          hint="Use one emoji or symbol. Joined emoji and flags are welcome."
          error={text !== '' && !valid ? 'Choose just one emoji or symbol.' : null}
          disabled={saving}
          value={text}
          onChange={event => change(event.target.value)}
        />
        {failed && <Failure>Could not save the icon. Try again.</Failure>}
      </div>
    </Dialog>
  )
}
