/*
 * Holds the tour's texts in the order they are told, and finds the element on the page that each
 * one is about. A stop and its element are tied by `target` alone, which has to equal the
 * element's `data-tour` attribute. Choosing the stops doesn't touch the page, since the caller
 * passes in the test for what is on screen; measuring and scrolling look the element up anew at
 * each call.
 */
import type { ReactNode } from 'react'

export interface TourStop {
  /** The `data-tour` value of what it shows. */
  target: string
  title: string
  body: ReactNode
}

/**
 * Each line is its own React key in the list below, so no two may be the same.
 */
const IN_SETTINGS = [
  'Where your companions live: this computer, Ruror Oviva or your own server',
  'Models and sign-ins',
  'Theme, text size and notifications',
  'Updates, and Diagnostics if something goes wrong',
]

/**
 * The filter in `tourStops` keeps this order. It also names 'composer' itself, so a new name for
 * that target has to be changed in both places.
 */
export const TOUR_STOPS: TourStop[] = [
  {
    target: 'agents',
    title: 'Your companions',
    body: 'Switch between your companions here, and star the ones you talk to most. The + makes a new one.',
  },
  {
    target: 'new-chat',
    title: 'Chats',
    body: 'Start a fresh conversation any time. Your companion remembers across all of them, and your chats are listed below.',
  },
  {
    target: 'memory',
    title: 'Memory',
    body: 'Everything your companion remembers, as a web and as files. You can read and edit it, and bring in past ChatGPT or Claude conversations.',
  },
  {
    target: 'composer',
    title: 'Talking',
    body: 'Write here. Type / for shortcuts like /remember, attach files or pictures, or send a GIF. While a reply is coming you can stop it or queue your next message.',
  },
  {
    target: 'tools',
    title: 'Skills, schedules and calendar',
    body: 'Skills teach your companion new abilities. Schedules let them check in on their own, like a morning hello. The calendar is yours to share with them.',
  },
  {
    target: 'more',
    title: 'More',
    body: 'Channels, to talk from Telegram or Discord. Connectors, for tools like a voice, Notion or your own apps. And archived chats.',
  },
  {
    target: 'settings',
    title: 'Settings',
    body: (
      <ul className="flex list-disc flex-col gap-0.5 pl-4">
        {IN_SETTINGS.map(line => (
          <li key={line}>{line}</li>
        ))}
      </ul>
    ),
  },
]

/** The stops that have something to show. A chat can be opened for the message box. */
export const tourStops = (stops: TourStop[], onScreen: (target: string) => boolean, canOpenChat: boolean) =>
  stops.filter(({ target }) => onScreen(target) || (target === 'composer' && canOpenChat))

/**
 * If several elements carry the same value, the first in the document counts. Nothing is kept
 * between calls, so an element that React has replaced meanwhile is still found.
 */
const elementOf = (target: string) => document.querySelector(`[data-tour="${target}"]`)

/** Where it is on screen; null when it isn't there or has no size. */
export function rectOf(target: string): DOMRect | null {
  const rect = elementOf(target)?.getBoundingClientRect()
  // A hidden element measures 0 by 0 and gives null. One that is merely scrolled out of view keeps
  // its size and gives a rectangle outside the window, measured from the window's corner and
  // outdated by the next scroll.
  return rect && rect.width > 0 && rect.height > 0 ? rect : null
}

/** A small window may have scrolled it away. */
export const bringIntoView = (target: string) => elementOf(target)?.scrollIntoView({ block: 'nearest' })
