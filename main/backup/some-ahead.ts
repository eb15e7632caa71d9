/** Gives a result for each item, in their order, while the work on the next few has begun already. */
export async function* someAhead<Item, Result>(
  items: readonly Item[],
  count: number,
  begin: (item: Item) => Promise<Result>,
): AsyncGenerator<Result> {
  const begun: Promise<Result>[] = []
  for (const item of items) {
    const work = begin(item)
    // A failure is thrown where the result is awaited below. Until then Node would end the process over it.
    work.catch(() => {})
    begun.push(work)
    if (begun.length === count) yield await begun.shift()!
  }
  for (const work of begun) yield await work
}
