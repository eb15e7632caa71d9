// What has the keyboard may vanish under it, or be switched off. The person keeps their place all the same.

/**
 * Where the Tab key stops, unless it is hidden or disabled. Only the person goes to a button that takes something away,
 * which is marked `data-removes`.
 */
const STOPS = ['a[href]', 'button', 'input', 'select', 'textarea', 'summary', '[tabindex]']
  .map(stop => `${stop}:not([data-removes])`)
  .join()

/** Here the keyboard goes on at once: a dialog would take it back to its beginning. A screen can ask for the same. */
const AT_ONCE = '[role=dialog], [data-keeps-place]'
/** Elsewhere a screen first has this long to find a better place itself. */
const SCREENS_TURN_MS = 100
const OVERLAYS = '[role=dialog], [role=alertdialog], [role=menu]'

/** From the inside out: what an element stands in, and as which child. */
type Places = { parent: Element; index: number }[]

export function keepPlace(): void {
  let inOverlay: Places = []
  /** What had the keyboard last, below all that may lie over the window. */
  let below: { element: HTMLElement; places: Places } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const switchedOff = new MutationObserver(([change]) => waitBeside(change!.target as HTMLButtonElement))

  document.addEventListener('focusin', event => {
    const element = event.target as HTMLElement
    inOverlay = placesOf(element, element.closest(AT_ONCE))
    if (element.closest('main, aside') && !element.closest(OVERLAYS)) {
      below = { element, places: placesOf(element, element.closest('main') ?? element.closest('aside')) }
    }
    switchedOff.disconnect()
    switchedOff.observe(element, { attributeFilter: ['disabled'] })
  })

  function onFocusOut(event: FocusEvent) {
    const element = event.target as HTMLElement
    const places = inOverlay
    queueMicrotask(() => {
      // Who clicks beside a field has left it on purpose.
      if (!isLost() || (element.isConnected && element.checkVisibility())) return
      if (goNear(places)) return
      clearTimeout(timer)
      timer = setTimeout(goBelow, SCREENS_TURN_MS)
    })
  }
  // Before a dialog itself takes the keyboard.
  document.addEventListener('focusout', onFocusOut, true)

  function goBelow() {
    if (!isLost() || document.querySelector(`:is(${OVERLAYS})[data-open]`)) return
    below?.element.focus({ preventScroll: true })
    const main = document.querySelector('main')!
    if (isLost()) goNear([...(below?.places ?? []), { parent: main, index: 0 }], { preventScroll: true })
  }

  // A key that is still held down isn't meant for the next button.
  document.addEventListener('keydown', event => {
    if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement) event.preventDefault()
  })
}

const isLost = () => document.activeElement === document.body

function placesOf(element: Element, within: Element | null): Places {
  const places: Places = []
  for (let inner = element; within && inner !== within; inner = inner.parentElement!) {
    const parent = inner.parentElement!
    places.push({ parent, index: [...parent.children].indexOf(inner) })
  }
  return places
}

/** To what has come in its place, or else to the nearest thing around it. */
function goNear(places: Places, options?: FocusOptions): boolean {
  function takesKeyboard(element: Element): boolean {
    if (!(element instanceof HTMLElement) || element.tabIndex < 0) return false
    element.focus(options)
    return document.activeElement === element
  }
  return places.some(({ parent, index }) => {
    const next = parent.children[index]
    return parent.isConnected && [...(next ? stopsIn(next) : []), ...stopsIn(parent).reverse()].some(takesKeyboard)
  })
}

const stopsIn = (place: Element) => [place, ...place.querySelectorAll(STOPS)]

/** A control that is disabled while its work runs can't keep the keyboard: what it stands in holds it meanwhile. */
function waitBeside(control: HTMLButtonElement): void {
  const holder = control.parentElement
  if (!control.disabled || !holder || holder.hasAttribute('tabindex') || document.activeElement !== control) return
  const switchedOn = new MutationObserver(() => control.focus({ preventScroll: true }))
  switchedOn.observe(control, { attributeFilter: ['disabled'] })
  holder.tabIndex = -1
  holder.style.outline = 'none'
  holder.focus({ preventScroll: true })
  holder.addEventListener(
    'blur',
    () => {
      switchedOn.disconnect()
      holder.removeAttribute('tabindex')
    },
    { once: true },
  )
}
