import type { ClipboardEvent } from 'react'

/**
 * The browser would copy words with the window's font and colours, which in somebody's letter are a dark box, and those of a
 * list without its numbers: of "12. May" not the day.
 */
export function copyWords(event: ClipboardEvent) {
  const selection = getSelection()
  if (event.defaultPrevented || !selection || selection.isCollapsed) return
  const page = event.currentTarget
  const range = withoutNextLine(selection.getRangeAt(0))
  if (range.collapsed) return
  const within = range.commonAncestorContainer
  // Of code each space counts.
  if (!page.contains(within) || parentOf(within).closest('pre')) return
  const items = [...page.querySelectorAll('li')].filter(item => range.intersectsNode(item) && !item.contains(within))

  const copy = document.createElement('div')
  copy.append(range.cloneContents())
  // A row is nothing without its table. But what is chosen within one block of words goes into a sentence: with its paragraph,
  // a letter's line would end behind it.
  let around = parentOf(within)
  while (around !== page && !around.matches('[dir=auto]')) {
    const whole = around.cloneNode() as Element
    whole.append(...copy.childNodes)
    copy.append(whole)
    around = around.parentElement!
  }
  const typed = [...copy.querySelectorAll<HTMLElement>('.whitespace-pre-wrap')]
  if (around.matches('.whitespace-pre-wrap')) typed.push(copy)
  for (const lines of typed) {
    lines.style.whiteSpace = 'pre-wrap'
    // Few letters know that style.
    lines.innerHTML = lines.innerHTML.replaceAll('\n', '<br>')
  }
  for (const unchosen of copy.querySelectorAll('.select-none')) unchosen.remove()
  // Out of sight they have no words.
  for (const stretch of copy.querySelectorAll('[data-stretch]')) stretch.removeAttribute('class')
  const copied = [...copy.querySelectorAll('li')]
  const numbers = items.map(numberOf)
  copied.forEach((item, place) => {
    if (numbers[place] !== undefined) item.value = numbers[place]
  })
  event.clipboardData.setData('text/html', copy.innerHTML)

  copied.forEach((item, place) => {
    if (beginsBefore(range, items[place]!)) return
    const words = item.firstElementChild instanceof HTMLParagraphElement ? item.firstElementChild : item
    words.prepend(numbers[place] === undefined ? '- ' : `${numbers[place]}. `)
  })
  // Without its line, a story's next scene would go on with the last one, and a heading would be one more entry of a list.
  for (const line of copy.querySelectorAll('hr')) line.outerHTML = '<p>* * *</p>'
  for (const title of copy.querySelectorAll('h1, h2, h3, h4, h5, h6')) title.outerHTML = `<p>${title.innerHTML}</p>`
  page.append(copy)
  // biome-ignore lint/performance/useDomNodeTextContent: blocks begin lines, which only what is on the page has
  event.clipboardData.setData('text/plain', copy.innerText)
  copy.remove()
  event.preventDefault()
}

const parentOf = (node: Node) => (node instanceof Element ? node : node.parentElement!)

/** Where a whole line is chosen, as by three clicks, the selection ends at the beginning of the next one. */
function withoutNextLine(selected: Range): Range {
  const range = selected.cloneRange()
  if (range.endOffset > 0) return range
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  texts.currentNode = range.endContainer
  let last = texts.previousNode()
  while (last && !last.nodeValue!.trim()) last = texts.previousNode()
  if (last) range.setEnd(last, last.nodeValue!.length)
  return range
}

function numberOf(item: HTMLLIElement): number | undefined {
  const list = item.parentElement
  if (!(list instanceof HTMLOListElement)) return
  let number = list.start - 1
  for (const other of list.querySelectorAll<HTMLLIElement>(':scope > li')) {
    number = other.hasAttribute('value') ? other.value : number + 1
    if (other === item) break
  }
  return number
}

/** Whether some of the item's words stand before those that are selected. */
function beginsBefore({ startContainer, startOffset }: Range, item: Element): boolean {
  if (!item.contains(startContainer)) return false
  const before = document.createRange()
  before.setStart(item, 0)
  before.setEnd(startContainer, startOffset)
  return before.toString().trim() !== ''
}
