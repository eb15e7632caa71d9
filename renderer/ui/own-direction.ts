const RIGHT_TO_LEFT = /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u

/** For somebody's words in a line of ours: they run as their language does, and the line goes on as it did. */
export const inOwnDirection = (words: string) => (RIGHT_TO_LEFT.test(words) ? `\u2068${words}\u2069` : words)
