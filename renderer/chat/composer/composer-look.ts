/** For words that stand on the page itself: they can be read over a companion's picture too. */
export const READABLE = 'w-fit max-w-full rounded-control bg-page px-1.5 py-0.5'
