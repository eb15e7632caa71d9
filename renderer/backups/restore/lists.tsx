/*
 * Small building blocks for the restore panels: a heading, bulleted lines and a fold, which share
 * one look for lists.
 */
import type { ReactNode } from 'react'
import { Disclosure } from '../../ui/disclosure.tsx'
import { NOTE_LIST } from '../notes/notes.tsx'

export const Heading = ({ children }: { children: string }) => <h5 className="font-semibold text-ink">{children}</h5>

export const List = ({ children }: { children: ReactNode }) => <ul className={NOTE_LIST}>{children}</ul>

/** Items for a list. */
export const Items = ({ lines }: { lines: readonly string[] }) =>
  // biome-ignore lint/suspicious/noArrayIndexKey: two lines may be equal, and they never change places
  lines.map((line, index) => <li key={index}>{line}</li>)

export const Lines = ({ lines }: { lines: readonly string[] }) => (
  <List>
    <Items lines={lines} />
  </List>
)

/**
 * The children are a function, called inside the one given to Disclosure. Costly content is
 * therefore not built before Disclosure asks for it.
 */
export const Fold = ({ title, children }: { title: string; children: () => ReactNode }) => (
  <Disclosure summary={title}>
    {() => <div className="mt-1 ml-5 flex flex-col gap-2 text-quiet">{children()}</div>}
  </Disclosure>
)
