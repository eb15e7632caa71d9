/**
 * Draws a round picture, or without a source the name's first character on a colour worked out
 * from the name alone.
 */
const PALETTE = ['#0f766e', '#b45309', '#6d28d9', '#be185d', '#1d4ed8', '#15803d', '#c2410c', '#4338ca']

export function initialColour(name: string): string {
  let hash = 0
  // `>>> 0` keeps the hash unsigned, or the remainder could be a negative index. "abc" gives
  // 96354, and 96354 % 8 is 2: the third colour.
  for (const character of name) hash = (Math.imul(hash, 31) + character.codePointAt(0)!) >>> 0
  return PALETTE[hash % PALETTE.length]!
}

/**
 * Splits by grapheme, so an emoji joined from several code points stays whole.
 */
const characters = new Intl.Segmenter()

export function initialOf(name: string): string {
  // A blank name has no segments, which leaves `first` undefined and gives "?".
  const [first] = characters.segment(name.trim())
  return first?.segment.toUpperCase() ?? '?'
}

interface AvatarProps {
  name: string
  src?: string | null
  px?: number
  className?: string
}

/** The picture of a person or companion, or the first letter of the name on a colour of its own. */
export function Avatar({ name, src, px = 28, className = '' }: AvatarProps) {
  const size = { width: px, height: px }
  if (src)
    return (
      <img
        src={src}
        alt={`Picture of ${name}`}
        draggable={false}
        style={size}
        className={`shrink-0 rounded-full object-cover ${className}`}
      />
    )
  return (
    <span
      aria-hidden
      style={{ ...size, background: initialColour(name), fontSize: Math.round(px * 0.45) }}
      className={`grid shrink-0 select-none place-items-center rounded-full font-semibold text-white ${className}`}
    >
      {initialOf(name)}
    </span>
  )
}
