/**
 * Where the Tab key stops, unless it is hidden or disabled. Only the person goes to a button that takes something away,
 * which is marked `data-removes`.
 */
const STOPS = ['a[href]', 'button', 'input', 'select', 'textarea', 'summary', '[tabindex]']
  .map(stop => `${stop}:not([data-removes])`)
  .join()

/**
 * In a dialog whose content changes, what has the keyboard may vanish under it. Then the keyboard goes to what has come
 * in its place, and not back to the dialog's beginning. A screen asks for the same with `data-keeps-place`.
 */
export function keepPlaceInDialogs(): void {
  /** From the inside out: what the element with the keyboard stands in, and as which child. */
  let places: { parent: Element; index: number }[] = []

  document.addEventListener('focusin', event => {
    const target = event.target as Element
    const dialog = target.closest('[role=dialog], [data-keeps-place]')
    places = []
    for (let inner = target; dialog && inner !== dialog; inner = inner.parentElement!) {
      const parent = inner.parentElement!
      places.push({ parent, index: [...parent.children].indexOf(inner) })
    }
  })

  function onFocusOut({ target }: FocusEvent) {
    const before = places
    queueMicrotask(() => {
      if ((target as Element).isConnected || document.activeElement !== document.body) return
      before.some(({ parent, index }) => {
        const next = parent.children[index]
        return parent.isConnected && [...(next ? stopsIn(next) : []), ...stopsIn(parent).reverse()].some(takesKeyboard)
      })
    })
  }
  // Before the dialog itself takes the keyboard.
  document.addEventListener('focusout', onFocusOut, true)

  // A key that is still held down isn't meant for the next button.
  document.addEventListener('keydown', event => {
    if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement) event.preventDefault()
  })
}

const stopsIn = (place: Element) => [place, ...place.querySelectorAll(STOPS)]

function takesKeyboard(element: Element): boolean {
  if (!(element instanceof HTMLElement) || element.tabIndex < 0) return false
  element.focus()
  return document.activeElement === element
}
