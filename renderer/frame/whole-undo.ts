/**
 * React copies what is typed into the default text of its text area, and after that the browser undoes one letter at a time.
 * A property of the area's own takes the copies instead: its default text has served once it stands.
 */
export function undoWholeWords(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLTextAreaElement) Object.defineProperty(target, 'defaultValue', { writable: true })
  })
}
