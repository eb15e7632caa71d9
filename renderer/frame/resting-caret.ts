const BLINKS_FOR_MS = 10_000

/**
 * Each blink of the caret draws a frame, all day long in a chat that is left open. So it blinks only for a while after
 * the person last did something, as in the desktop's own fields, and then stands still.
 */
export function letCaretRest(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let resting: Element | null = null
  function rest() {
    resting = document.activeElement?.closest('input, textarea') ?? null
    resting?.setAttribute('data-caret-rests', '')
  }
  function wake() {
    resting?.removeAttribute('data-caret-rests')
    resting = null
    clearTimeout(timer)
    timer = setTimeout(rest, BLINKS_FOR_MS)
  }
  for (const type of ['focusin', 'keydown', 'pointerdown']) document.addEventListener(type, wake, true)
}
