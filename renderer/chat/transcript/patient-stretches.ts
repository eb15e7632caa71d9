// A long chat opens at once because most of it is drawn later: what is near the visible part as soon as it comes
// near, the rest while the window has nothing else to do. So searching, selecting and copying find the whole chat.
import { createContext } from 'react'
import { flushSync } from 'react-dom'

/** How far outside the visible part rows are drawn at once. */
const NEAR = '1500px 0px'
/** So long an idle moment must still last for drawing to begin: between the frames of a reply there are only short ones. */
const ENOUGH_MS = 35

export class PatientStretches {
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
    for (const stretch of this.#waiting.keys()) observer.observe(stretch)
    this.#drawWhenIdle()
    return () => {
      observer.disconnect()
      if (this.#idle) cancelIdleCallback(this.#idle)
      this.#idle = 0
      this.#observer = undefined
    }
  }

  /** Calls `draw` once it is its turn; gives what takes it out again. */
  wait(stretch: Element, draw: () => void): () => void {
    this.#waiting.set(stretch, draw)
    this.#observer?.observe(stretch)
    if (this.#observer) this.#drawWhenIdle()
    return () => this.#forget(stretch)
  }

  #forget(stretch: Element) {
    this.#waiting.delete(stretch)
    this.#observer?.unobserve(stretch)
  }

  #draw(stretch: Element) {
    const draw = this.#waiting.get(stretch)
    this.#forget(stretch)
    draw?.()
  }

  #drawWhenIdle() {
    if (this.#idle || this.#waiting.size === 0) return
    this.#idle = requestIdleCallback(deadline => {
      this.#idle = 0
      // The person most likely goes on from the end.
      for (const stretch of [...this.#waiting.keys()].reverse()) {
        if (deadline.timeRemaining() < ENOUGH_MS) break
        flushSync(() => this.#draw(stretch))
      }
      this.#drawWhenIdle()
    })
  }
}

export const PatientStretchesContext = createContext<PatientStretches | null>(null)
