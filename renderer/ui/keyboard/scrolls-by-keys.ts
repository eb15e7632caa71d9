/** As a `ref`, for a box of text: it is a stop of the Tab key while it has more than it shows, and the arrows scroll it. */
export function scrollsByKeys(box: HTMLElement | null) {
  if (!box) return
  const sizes = new ResizeObserver(() => {
    if (box.scrollHeight > box.clientHeight || box.scrollWidth > box.clientWidth) box.tabIndex = 0
    else if (document.activeElement !== box) box.removeAttribute('tabindex')
  })
  const watch = () => {
    sizes.disconnect()
    for (const part of [box, ...box.children]) sizes.observe(part)
  }
  const content = new MutationObserver(watch)
  content.observe(box, { childList: true })
  watch()
  // What stands around it may cut off a ring outside.
  box.style.outlineOffset = '-2px'
  return () => {
    sizes.disconnect()
    content.disconnect()
  }
}
