// The frame of a main screen. Its column is the chat's, so that no edge moves from one screen to the next.
import type { ReactNode } from 'react'
import { BackToChat } from './back-to-chat.tsx'
import { ScreenHeader } from './screen-header.tsx'

export const Screen = ({ title, children }: { title: ReactNode; children: ReactNode }) => (
  <div className="flex h-full flex-col">
    <ScreenHeader back={<BackToChat />} title={title} />
    <Column>{children}</Column>
  </div>
)

/** A page's content: it scrolls by itself, and stays in the middle with a scroll bar or without. */
export const Column = ({ children }: { children: ReactNode }) => (
  <div className="relative h-full min-h-0 overflow-y-auto px-3.5 [scrollbar-gutter:stable_both-edges] ">
    <div className="mx-auto flex max-w-column flex-col gap-6 pt-6 pb-12">{children}</div>
  </div>
)
