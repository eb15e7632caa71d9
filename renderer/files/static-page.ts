/** Nothing is fetched, whatever the file asks for. */
const POLICY = "default-src 'none'; img-src data:; font-src data:; media-src data:; style-src 'unsafe-inline'"

/** An HTML file as a page that only shows itself: its links lead nowhere but to its own places. */
export function staticPage(html: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html')
  for (const element of page.querySelectorAll('base, meta[http-equiv]')) element.remove()
  for (const link of page.querySelectorAll('a, area')) {
    const href = link.getAttribute('href')
    // The page has no address of its own: without this, its places would be looked for in the window's page.
    if (href?.startsWith('#')) link.setAttribute('href', `about:srcdoc${href}`)
    else link.removeAttribute('href')
    link.removeAttribute('target')
  }
  const policy = page.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = POLICY
  // The frame stays light, as a page that names no colours expects.
  const scheme = page.createElement('meta')
  scheme.name = 'color-scheme'
  scheme.content = 'light'
  page.head.prepend(policy, scheme)
  return `<!doctype html>${page.documentElement.outerHTML}`
}
