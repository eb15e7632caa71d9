/** Has a screen reader say what others see without words. A browser that can't stays silent. */
export function announce(words: string): void {
  const page: Document & { ariaNotify?(words: string): void } = document
  page.ariaNotify?.(words)
}

/** For the `ref` of a status that comes with its words: a reader speaks only what changes in one that stood already. */
export function announceWords(element: HTMLElement | null): void {
  // What is taken away again before anybody sees it isn't told either.
  // biome-ignore lint/performance/useDomNodeTextContent: with it, neighbouring lines and buttons run into one word
  queueMicrotask(() => element?.isConnected && announce(element.innerText))
}
