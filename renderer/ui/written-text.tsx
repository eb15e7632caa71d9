import type { ClipboardEvent } from 'react'
import { cutText } from '../../ground/cut-text.ts'

const STRETCH = 10_000

/** Cut behind a line's end, or inside a line that is longer than a stretch. */
function stretchesOf(text: string): string[] {
  const stretches: string[] = []
  for (let at = 0; at < text.length; at += stretches.at(-1)!.length) {
    const next = cutText(text.slice(at, at + STRETCH + 1), STRETCH)
    const lines = at + next.length < text.length ? next.lastIndexOf('\n') + 1 : 0
    stretches.push(lines > 0 ? next.slice(0, lines) : next)
  }
  return stretches
}

/** How high a stretch will be, so that the scroll bar tells the truth and the End key leads to the end. */
const WIDTH = 100
const linesOf = (stretch: string) =>
  stretch
    .replace(/\n$/, '')
    .split('\n')
    .reduce((lines, line) => lines + Math.max(1, Math.ceil(line.length / WIDTH)), 0)

/** A stretch may end inside a line, where the browser would copy a line's end. */
function copyAsWritten(event: ClipboardEvent) {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return
  const range = selection.getRangeAt(0)
  if (!event.currentTarget.contains(range.commonAncestorContainer)) return
  event.clipboardData.setData('text/plain', range.toString())
  event.preventDefault()
}

/**
 * A text with its own line ends, inside an element that keeps them. Of a long one only what is in sight is laid out: all
 * at once, a file of two megabytes would hold up the window for half a minute.
 */
export function WrittenText({ children }: { children: string }) {
  if (children.length <= STRETCH) return children
  return (
    <span className="block" onCopy={copyAsWritten}>
      {stretchesOf(children).map((stretch, place) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: a text grows at its end
          key={place}
          className="block [content-visibility:auto]"
          style={{ containIntrinsicHeight: `auto ${linesOf(stretch)}lh` }}
        >
          {stretch}
        </span>
      ))}
    </span>
  )
}
