const ROWS = 'button:not(:disabled), [role=button]'
const CHOSEN = '[aria-current=true], [aria-pressed=true]'

/**
 * As a `ref`, for a list of buttons that may have hundreds of them: it is one stop of the Tab key, at the row that is
 * chosen or had the keyboard last. The arrows, Home and End go from row to row; Right and Left open and close a fold.
 */
export function arrowList(list: HTMLElement | SVGElement | null) {
  if (!list) return
  const rows = () => [...list.querySelectorAll<HTMLElement>(ROWS)]
  let last: EventTarget | null = null

  const markStop = () => {
    const all = rows()
    const stop = all.find(row => row === last) ?? all.find(row => row.matches(CHOSEN)) ?? all[0]
    for (const row of all) {
      const index = row === stop ? '0' : '-1'
      if (row.getAttribute('tabindex') !== index) row.setAttribute('tabindex', index)
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    const all = rows()
    const here = all.indexOf(event.target as HTMLElement)
    if (here === -1 || event.altKey || event.ctrlKey || event.metaKey) return
    const { key } = event
    const to = {
      ArrowDown: here + 1,
      ArrowRight: here + 1,
      ArrowUp: here - 1,
      ArrowLeft: here - 1,
      Home: 0,
      End: all.length - 1,
    }[key]
    if (to === undefined) return
    event.preventDefault()
    const isOpen = all[here]!.getAttribute('aria-expanded')
    if ((key === 'ArrowRight' && isOpen === 'false') || (key === 'ArrowLeft' && isOpen === 'true')) all[here]!.click()
    else all[to]?.focus()
  }

  function onFocus({ target }: Event) {
    last = target
    markStop()
  }

  const changes = new MutationObserver(markStop)
  changes.observe(list, { childList: true, subtree: true, attributeFilter: ['aria-current', 'aria-pressed', 'role'] })
  const listening = new AbortController()
  list.addEventListener('keydown', onKeyDown as EventListener, { signal: listening.signal })
  list.addEventListener('focusin', onFocus, { signal: listening.signal })
  list.setAttribute('data-arrow-keys', '')
  markStop()
  return () => {
    changes.disconnect()
    listening.abort()
  }
}
