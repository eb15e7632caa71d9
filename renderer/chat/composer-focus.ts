/** The field in which the person writes to the open chat. There is one at most. */
export const composerField = () => document.querySelector<HTMLTextAreaElement>('[data-composer-field]')

/** In a key press, before it has its effect: then the key is typed there. */
export const focusComposer = () => composerField()?.focus()

/** Whether something new may take the keyboard without taking it from somebody who writes. */
export function isKeyboardFree(): boolean {
  const active = document.activeElement
  if (!active || active === document.body) return true
  if (active === composerField()) return (active as HTMLTextAreaElement).value === ''
  return !active.matches('input, textarea') && !active.closest('[role=dialog], [role=menu], [role=listbox]')
}
