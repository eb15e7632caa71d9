// A long chat opens at once because most of its rows are drawn later: those near the visible part as soon as they come
// near, the others while the window has nothing else to do. So searching, selecting and copying find the whole chat.
import { createContext } from 'react'
import { flushSync } from 'react-dom'

/** How far outside the visible part a row is drawn at once. */
const NEAR = '1500px 0px'
/** Of an idle moment, how long drawing may take before the next key has its turn. */
const SLICE_MS = 6

export class PatientRows {
  /** In the order of the chat. */
  #waiting = new Map<Element, () => void>()
  #observer: IntersectionObserver | undefined
  #idle = 0

  /** Begins to look where the person reads; gives what ends it. */
  watch(scroller: Element): () => void {
    const observer = new IntersectionObserver(
      entries => {
        const near = entries.filter(({ isIntersecting }) => isIntersecting)
        for (const { target } of near) this.#draw(target)
      },
      { root: scroller, rootMargin: NEAR },
    )
    this.#observer = observer
    for (const row of this.#waiting.keys()) observer.observe(row)
    this.#drawWhenIdle()
    return () => {
      observer.disconnect()
      cancelIdleCallback(this.#idle)
      this.#idle = 0
      this.#observer = undefined
    }
  }

  /** Calls `draw` once it is the row's turn; gives what takes the row out again. */
  wait(row: Element, draw: () => void): () => void {
    this.#waiting.set(row, draw)
    this.#observer?.observe(row)
    if (this.#observer) this.#drawWhenIdle()
    return () => this.#forget(row)
  }

  #forget(row: Element) {
    this.#waiting.delete(row)
    this.#observer?.unobserve(row)
  }

  #draw(row: Element) {
    const draw = this.#waiting.get(row)
    this.#forget(row)
    draw?.()
  }

  #drawWhenIdle() {
    if (this.#idle || this.#waiting.size === 0) return
    this.#idle = requestIdleCallback(deadline => {
      this.#idle = 0
      const began = performance.now()
      for (const row of this.#waiting.keys()) {
        if (performance.now() - began > SLICE_MS || deadline.timeRemaining() === 0) break
        flushSync(() => this.#draw(row))
      }
      this.#drawWhenIdle()
    })
  }
}

export const PatientRowsContext = createContext<PatientRows | null>(null)
