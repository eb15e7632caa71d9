import type { AppState } from '../state.ts'

/** Where the words are that a summary stands for. On the person's own server nothing searches them from here. */
export const summarisedWordsAre = (subject: 'They' | 'The originals', { connection }: Pick<AppState, 'connection'>) =>
  connection?.backend === 'remote' ? `${subject} stay on your server.` : `${subject} can still be found by searching.`
