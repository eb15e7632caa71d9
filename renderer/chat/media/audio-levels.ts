/** The bars of a recording's picture. */
export const BARS = 48

/** A gentle wave that is always the same for the same source, until the recording itself is known. */
export function placeholderPeaks(seed: string): number[] {
  let hash = 0
  for (const character of seed) hash = (hash * 31 + character.charCodeAt(0)) % 2 ** 32
  return Array.from({ length: BARS }, (_, bar) => {
    hash = (hash * 1103515245 + 12345) % 2 ** 32
    const wave = 0.45 + 0.35 * Math.sin(bar / 3.1)
    return Math.min(1, Math.max(0.15, wave + ((hash % 1000) / 1000 - 0.5) * 0.5))
  })
}

const dataUrlBytes = (dataUrl: string) =>
  Uint8Array.from(atob(dataUrl.slice(dataUrl.indexOf(',') + 1)), character => character.charCodeAt(0))

/** How loud each stretch of a recording is, beside its loudest. */
export async function realPeaks(dataUrl: string): Promise<number[]> {
  // At this rate a long recording takes little room, and loudness is all that is read from it.
  const context = new OfflineAudioContext(1, 1, 8000)
  const samples = (await context.decodeAudioData(dataUrlBytes(dataUrl).buffer)).getChannelData(0)
  const loudness = Array.from({ length: BARS }, (_, bar) => {
    const stretch = samples.subarray((bar * samples.length) / BARS, ((bar + 1) * samples.length) / BARS)
    return Math.sqrt(stretch.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(1, stretch.length))
  })
  const loudest = Math.max(...loudness)
  if (!(loudest > 0)) throw new Error('The recording is silent.')
  return loudness.map(level => Math.max(0.08, level / loudest))
}
