/*
 * Shows the text of a mod file in two settings: before it is added, with a choice to confirm or
 * cancel, and afterwards for reading alone. Both are wrapped in FarPart, which scrolls itself into
 * view, takes the focus when it appears and handles the keyboard way out. The source is drawn as
 * text in a code block. Closing, cancelling and confirming are left to callbacks, so the owner
 * must remove the view.
 */
import type { ReactNode } from 'react'
import type { ModImportPreview, ModSourceView } from '../../../bridge/requests/mods.ts'
import { Button } from '../../ui/button.tsx'
import { CodeBlock } from '../../ui/code-block.tsx'
import { FormButtons } from '../../ui/forms/form-sheet.tsx'
import { useInnerPart } from '../../ui/keyboard/use-inner-part.ts'
import { Section } from '../../ui/layout/section.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { sizeText } from './mod-wording.ts'

interface ImportPreviewProps {
  preview: ModImportPreview
  busy: boolean
  /**
   * Receives the same preview that was on screen, so what gets confirmed is what the user was
   * shown.
   */
  onConfirm: (preview: ModImportPreview) => void
  onCancel: () => void
}

/** The whole file, before anything of it is copied. */
export const ImportPreview = ({ preview, busy, onConfirm, onCancel }: ImportPreviewProps) => (
  <FarPart onClose={onCancel}>
    <Section
      title={`Add ${preview.name}?`}
      lead={
        <>
          {sizeText(preview.bytes)} · from <span className="break-all font-mono text-sm">{preview.from}</span>
        </>
      }
    >
      <p>
        It will be copied to <span className="break-all font-mono text-sm">{preview.target}</span>. Nothing has been
        written yet, and nothing already there is replaced.
      </p>
      <InlineNotice kind="warning">
        Read it first. Once the runtime loads this file it runs it, with all the access the runtime has.
      </InlineNotice>
      <CodeBlock label={preview.name}>{preview.source}</CodeBlock>
      <FormButtons>
        <Button look="plain" onClick={onCancel}>
          Cancel
        </Button>
        <Button look="first" disabled={busy} onClick={() => onConfirm(preview)}>
          I've read it — add it
        </Button>
      </FormButtons>
    </Section>
  </FarPart>
)

/**
 * A truncated view holds just the beginning of the file, which the line under the path says
 * openly.
 */
export const SourceView = ({ view, onClose }: { view: ModSourceView; onClose: () => void }) => (
  <FarPart onClose={onClose} className="flex flex-col gap-2 leading-normal">
    <div className="flex items-center gap-3">
      <h2 className="min-w-0 flex-1 break-all font-semibold text-lg">{view.name}</h2>
      <Button small onClick={onClose}>
        Close
      </Button>
    </div>
    <p className="break-all font-mono text-sm">{view.path}</p>
    <p className="text-quiet text-sm">
      {sizeText(view.bytes)}
      {view.truncated && ' · only the first part is shown'} · read as text, never run
    </p>
    <CodeBlock label={view.name}>{view.source}</CodeBlock>
  </FarPart>
)

/** It stands at the end of a long page, far from the button that asked for it. */
function FarPart({
  onClose,
  className = '',
  children,
}: {
  onClose: () => void
  className?: string
  children: ReactNode
}) {
  // The same callback serves the keyboard and the visible button, so in an import preview Escape
  // means Cancel and never confirms.
  const onKeyDown = useInnerPart(onClose)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape stands for a button in it
    <div ref={goThere} tabIndex={-1} onKeyDown={onKeyDown} className={`scroll-mt-6 outline-none ${className}`}>
      {children}
    </div>
  )
}

/**
 * Kept outside the component so that the ref stays the same function between renders; an inline
 * one would be called again on each render and pull the page and focus back. React may pass null
 * on removal, hence the optional calls. The focus must not scroll, or it could undo the position
 * just set.
 */
function goThere(section: HTMLElement | null) {
  section?.scrollIntoView({ block: 'start' })
  section?.focus({ preventScroll: true })
}
