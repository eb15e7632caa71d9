// Something that asks appears while the person may be typing. No key that was meant for a sentence may answer it.
import { type FocusEvent, type KeyboardEvent, useEffect, useState } from 'react'
import { focusComposer } from '../composer/composer-focus.ts'

const QUIET_MS = 500

/**
 * The handlers of what asks. Enter and Space count from the moment when no key was pressed for half a second since it
 * appeared, or since the keyboard came to it by itself, as it does when a notice or a menu goes away. What is typed on
 * its buttons is typed in the composer.
 */
export function useAnswerKeys() {
  const [quiet] = useState(() => new QuietTime())
  useEffect(() => {
    quiet.begin()
    return () => quiet.end()
  }, [quiet])

  function onFocus({ currentTarget, relatedTarget }: FocusEvent) {
    if (!quiet.isPersonsDoing && !currentTarget.contains(relatedTarget)) quiet.begin()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.target instanceof HTMLInputElement) return
    const { key, repeat, ctrlKey, altKey, metaKey } = event
    const isAnswer = key === 'Enter' || key === ' '
    if (isAnswer && quiet.isOver && !repeat) return
    if (key === 'Enter' || repeat) event.preventDefault()
    else if (isTyping(key) && !ctrlKey && !altKey && !metaKey) focusComposer()
  }

  return { onFocus, onKeyDown }
}

/** Lasts until no key has been pressed for a while. */
class QuietTime {
  isOver = false
  /** The Tab key or the pointer is just moving the keyboard. */
  isPersonsDoing = false
  #timer: ReturnType<typeof setTimeout> | undefined

  begin(): void {
    this.isOver = false
    window.addEventListener('keydown', this.#onKey, true)
    window.addEventListener('pointerdown', this.#onPointer, true)
    this.#wait()
  }

  end(): void {
    clearTimeout(this.#timer)
    window.removeEventListener('keydown', this.#onKey, true)
    window.removeEventListener('pointerdown', this.#onPointer, true)
  }

  #wait(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      this.isOver = true
    }, QUIET_MS)
  }

  #onKey = ({ key }: { key: string }) => {
    if (!this.isOver) this.#wait()
    if (key === 'Tab') this.#onPointer()
  }

  #onPointer = () => {
    this.isPersonsDoing = true
    setTimeout(() => {
      this.isPersonsDoing = false
    })
  }
}

/** One character, or the beginning of one. */
const isTyping = (key: string) => [...key].length === 1 || key === 'Dead' || key === 'Process'
