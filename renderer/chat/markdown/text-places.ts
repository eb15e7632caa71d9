import { decoded } from '../../../ground/decoded.ts'

/** As most programs make a heading's address from its words. */
const addressOf = (heading: Element) =>
  heading.textContent
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-')

/**
 * Leads from a link to the footnote or heading that its address names, and says whether there is one. Other messages may
 * have footnotes with the same address, so it is looked for in the link's own text.
 */
export function goToPlace(link: Element, address: string): boolean {
  const name = decoded(address.slice(1))
  const text = link.closest('.markdown')
  const place =
    [...(text?.querySelectorAll('[id]') ?? [])].find(({ id }) => id === name) ??
    [...(text?.querySelectorAll('h1, h2, h3, h4, h5, h6') ?? [])].find(heading => addressOf(heading) === name)
  if (!(place instanceof HTMLElement)) return false
  if (place.tabIndex < 0) place.tabIndex = -1
  place.focus({ preventScroll: true })
  place.scrollIntoView({ block: 'center' })
  return true
}
