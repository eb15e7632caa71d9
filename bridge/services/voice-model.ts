/** The speech model of a connector for which the person has chosen none. */
export const DEFAULT_VOICE_MODEL = 'eleven_v3'
