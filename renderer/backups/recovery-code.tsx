/*
 * Shows a recovery code in a panel that takes the focus when it mounts and can be left once the
 * person has ticked that the code is saved. The tick is the one gate: both the Done button and the
 * key handler wait for it before they call onDone. Copying is a convenience and doesn't count as
 * saving.
 */
import { useEffect, useRef, useState } from 'react'
import { Button } from '../ui/button.tsx'
import { Checkbox } from '../ui/forms/checkbox.tsx'
import { useInnerPart } from '../ui/keyboard/use-inner-part.ts'
import { Note } from '../ui/layout/prose.tsx'

export function RecoveryCode({ code, onDone }: { code: string; onDone(): void }) {
  const [isCopied, setCopied] = useState(false)
  const [isSaved, setSaved] = useState(false)
  // Focus can be moved here by script because the panel has tabIndex -1, which also keeps it out
  // of the Tab order.
  const panel = useRef<HTMLDivElement>(null)
  // Escape would close the settings, and the code would be gone unsaved.
  const onKeyDown = useInnerPart(() => isSaved && onDone())
  // The button that asked for it may be gone, and the code must not be missed.
  useEffect(() => panel.current?.focus(), [])
  // A refused clipboard write is swallowed: the button then goes on saying "Copy", and the code
  // can still be selected by hand.
  const copy = () =>
    navigator.clipboard.writeText(code).then(
      () => setCopied(true),
      () => {},
    )
  return (
    <div
      ref={panel}
      role="dialog"
      aria-label="Your recovery code"
      tabIndex={-1}
      onKeyDown={onKeyDown}
      className="flex flex-col gap-3 rounded-box border border-accent bg-card p-4 outline-none"
    >
      <h3 className="font-semibold">Write this recovery code down. You'll see it once.</h3>
      <div className="flex items-center gap-2">
        <code className="wrap-anywhere flex-1 select-all rounded-control bg-well px-3 py-2 text-center font-mono text-lg tracking-wide">
          {code}
        </code>
        <Button onClick={copy}>{isCopied ? 'Copied' : 'Copy'}</Button>
      </div>
      <Note>
        On this computer backups just work. On another computer (a new laptop, or this one reinstalled), the code is the
        only way to open them: without it the backup can't be read by anyone, including us. Keep it somewhere safe: a
        password manager, or paper.
      </Note>
      <div className="flex items-center justify-between gap-4">
        <Checkbox label="I've saved it somewhere safe" checked={isSaved} onChange={setSaved} />
        <Button look="first" disabled={!isSaved} onClick={onDone}>
          Done
        </Button>
      </div>
    </div>
  )
}
