/*
 * The building blocks of messages at the right: a column that holds them, a bubble, the text in it
 * and a chip for an attachment. They keep no state and draw just what they are given.
 */
import type { ReactNode } from 'react'
import { FileIcon, ImageIcon } from '../../ui/icons.tsx'

/** What comes from the person stands at the right. */
export const PersonSide = ({ children }: { children: ReactNode }) => (
  <div className="ml-auto flex w-fit max-w-[78%] flex-col items-end gap-2">{children}</div>
)

export const Bubble = ({ children }: { children: ReactNode }) => (
  <div className="max-w-full rounded-sheet rounded-br-[4px] bg-panel px-3.5 py-2.5 leading-normal [overflow-wrap:anywhere]">
    {children}
  </div>
)

/**
 * The browser picks the direction from the text itself, and line breaks stay as typed.
 */
export const SaidText = ({ children }: { children: string }) => (
  <div dir="auto" className="whitespace-pre-wrap">
    {children}
  </div>
)

interface AttachmentChipProps {
  name: string
  kind: 'file' | 'image'
  tooltip?: string
}

/**
 * A long name is cut off in the chip, so the tooltip falls back to the full name.
 */
export const AttachmentChip = ({ name, kind, tooltip = name }: AttachmentChipProps) => (
  <span
    title={tooltip}
    className="inline-flex min-w-0 max-w-full items-center gap-2 rounded-control border border-line bg-card px-2.5 py-1.5 text-sm"
  >
    {kind === 'image' ? (
      <ImageIcon size={14} className="shrink-0 text-quiet" />
    ) : (
      <FileIcon size={14} className="shrink-0 text-quiet" />
    )}
    <span className="truncate">{name}</span>
  </span>
)
