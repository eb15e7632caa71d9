const OPEN_POPUP = '[role=dialog][data-open], [role=menu][data-open]'
const CONTROL = 'button, a, summary, select, textarea, input, audio, video, [role=button], [role=combobox]'

/** The field in which the person writes to the open chat. There is one at most. */
export const composerField = () => document.querySelector<HTMLTextAreaElement>('[data-composer-field]')

/** In a key press, before it has its effect: then the key is typed there. */
export const focusComposer = () => composerField()?.focus()

/** For a button that goes away once it was pressed, and would take the keyboard with it. */
export const thenWrite = (act: () => void) => () => {
  act()
  focusComposer()
}

/**
 * For a menu beside the field: who chose with the mouse goes on writing. Another one that was opened meanwhile
 * keeps the keyboard.
 */
export const backToWriting = (closedBy: string) =>
  !document.querySelector(OPEN_POPUP) && (closedBy === 'keyboard' || composerField())

/** Whether something new may take the keyboard without taking it from somebody who writes. */
function isKeyboardFree(): boolean {
  const active = document.activeElement
  if (!active || active === document.body) return true
  if (active === composerField()) return (active as HTMLTextAreaElement).value === ''
  return !active.matches('input, textarea') && !active.closest(OPEN_POPUP)
}

/**
 * Whether nobody has the keyboard but the chat itself. What asks for a permission takes it only then: the next key may
 * be meant for the button that has it, wherever that is.
 */
export function isKeyboardWithChat(): boolean {
  const active = document.activeElement
  return isKeyboardFree() && (active === composerField() || !active?.matches(CONTROL))
}

/**
 * Gives the keyboard to the composer of a chat that was opened. A dialog or menu that is still open comes first: it
 * gives the keyboard back to its button when it closes.
 */
export function focusOpenedComposer(): (() => void) | undefined {
  const inPopup = document.activeElement?.closest('[role=dialog], [role=menu]')
  if (!isKeyboardFree()) return inPopup ? onceFree(focusComposer) : undefined
  focusComposer()
  // One that closes with the opening gives it back only now.
  queueMicrotask(() => {
    if (isKeyboardFree()) focusComposer()
  })
}

function onceFree(act: () => void): () => void {
  const stop = () => document.removeEventListener('focusin', onFocusIn)
  const onFocusIn = () => {
    if (!isKeyboardFree()) return
    stop()
    act()
  }
  document.addEventListener('focusin', onFocusIn)
  return stop
}
