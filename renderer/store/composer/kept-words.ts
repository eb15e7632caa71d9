/*
 * Passes the unsent words to the bridge, and reads localStorage only while the bridge has none.
 */
import type { Bridge } from '../../../bridge/bridge.ts'
import type { WindowStorage } from './unsent-storage.ts'

/** Where earlier versions kept them: in the window's own storage. */
const FORMER_KEY = 'tallowmere.unsentWords'

export const wordsOfThisWindow = ({
  readUnsentWords,
  keepUnsentWords,
}: Pick<Bridge, 'readUnsentWords' | 'keepUnsentWords'>): WindowStorage['words'] => ({
  read: async () => (await readUnsentWords()) ?? localStorage.getItem(FORMER_KEY),
  async keep(text) {
    // Must come first: if it is refused, the former copy stays.
    await keepUnsentWords(text)
    localStorage.removeItem(FORMER_KEY)
  },
})
