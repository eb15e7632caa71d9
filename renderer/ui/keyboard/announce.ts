/** Has a screen reader say what others see without words. A browser that can't stays silent. */
export function announce(words: string): void {
  const page: Document & { ariaNotify?(words: string): void } = document
  page.ariaNotify?.(words)
}
