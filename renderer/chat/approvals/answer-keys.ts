// Something that asks appears while the person may be typing. No key that was meant for a sentence may answer it.
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { focusComposer } from '../composer/composer-focus.ts'

const QUIET_MS = 500

/**
 * The key handler of what asks. Enter and Space count from the moment when no key was pressed for half a second
 * since it appeared; what is typed on its buttons is typed in the composer.
 */
export function useAnswerKeys() {
  const counts = useRef(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        counts.current = true
        stop()
      }, QUIET_MS)
    }
    const stop = () => {
      clearTimeout(timer)
      window.removeEventListener('keydown', wait, true)
    }
    window.addEventListener('keydown', wait, true)
    wait()
    return stop
  }, [])

  return (event: KeyboardEvent) => {
    if (event.target instanceof HTMLInputElement) return
    const { key, repeat, ctrlKey, altKey, metaKey } = event
    const isAnswer = key === 'Enter' || key === ' '
    if (isAnswer && counts.current && !repeat) return
    if (key === 'Enter' || repeat) event.preventDefault()
    else if (isTyping(key) && !ctrlKey && !altKey && !metaKey) focusComposer()
  }
}

/** One character, or the beginning of one. */
const isTyping = (key: string) => [...key].length === 1 || key === 'Dead' || key === 'Process'
