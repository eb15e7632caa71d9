/*
 * Lays out a preview, its words and the buttons to choose, change or remove a picture. The file
 * goes straight to `onPick`; the caller does the work and reports back through `hasPicture` and
 * `busy`.
 */
import { type ReactNode, useRef } from 'react'
import { Button } from '../../../ui/button.tsx'
import { Note } from '../../../ui/layout/prose.tsx'

interface PictureRowProps {
  label: string
  hint: string
  preview: ReactNode
  hasPicture: boolean
  busy: boolean
  /**
   * May get a file that is no picture, since `accept` only guides the chooser.
   */
  onPick: (file: File) => void
  onClear: () => void
}

/** A picture with what it is for, and the way to another one. */
export function PictureRow({ label, hint, preview, hasPicture, busy, onPick, onClear }: PictureRowProps) {
  // The file input is hidden, so the visible button opens it through this ref.
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
      {preview}
      <div className="min-w-48 flex-1">
        <div className="font-medium">{label}</div>
        <Note>{hint}</Note>
      </div>
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        aria-label={`${label} file`}
        hidden
        onChange={({ currentTarget }) => {
          // Taken out before the input is cleared, which empties its list. Without a file nothing
          // is reported.
          const [file] = currentTarget.files ?? []
          if (file) onPick(file)
          // The same file can be chosen again.
          currentTarget.value = ''
        }}
      />
      <div className="flex gap-2">
        {hasPicture && (
          <Button
            data-removes
            look="plain"
            disabled={busy}
            aria-label={`Remove ${label.toLowerCase()}`}
            onClick={onClear}
          >
            Remove
          </Button>
        )}
        <Button busy={busy} onClick={() => chooser.current?.click()}>
          {hasPicture ? 'Change…' : 'Choose…'}
        </Button>
      </div>
    </div>
  )
}
