import { matchFor } from '../../../ground/search-words.ts'

/** Where an element shows what was searched for; nothing where it doesn't. */
export function placeOfWords(element: Element, words: string): Range | undefined {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  // Nothing else stands between two paragraphs.
  let place = matchFor(words).placeIn(texts.map(({ data }) => data).join(' '))
  if (place < 0) return
  for (const text of texts) {
    if (place < text.length) {
      const range = document.createRange()
      range.setStart(text, place)
      range.setEnd(text, place + 1)
      return range
    }
    place -= text.length + 1
  }
}
