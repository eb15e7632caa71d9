import { Icon } from '../icons.tsx'
import { initialOf } from './avatar.tsx'
import { brandIcons } from './brand-icons.ts'
import { Emblem } from './emblem.tsx'

interface BrandLogoProps {
  /** A name in the table of icons; without one the label's first letter stands in. */
  brand: string | null
  label: string
  px?: number
}

/** The tile by which a service is recognised. */
export function BrandLogo({ brand, label, px = 32 }: BrandLogoProps) {
  const icon = brand === null ? undefined : brandIcons[brand]
  if (!icon) return <Emblem px={px}>{initialOf(label)}</Emblem>
  const colour = isDark(icon.colour) ? undefined : icon.colour
  return (
    <span
      title={icon.title}
      style={{ width: px, height: px, background: colour && `${colour}1f` }}
      className="grid shrink-0 select-none place-items-center rounded-control bg-well"
    >
      <Icon
        role="img"
        aria-hidden={false}
        aria-label={icon.title}
        size={px * 0.58}
        stroke="none"
        fill={colour ?? 'currentColor'}
      >
        <path d={icon.path} />
      </Icon>
    </span>
  )
}

/** A mark this dark would vanish in the night, so it takes the text's colour. */
function isDark(colour: string): boolean {
  const [red, green, blue] = [1, 3, 5].map(at => Number.parseInt(colour.slice(at, at + 2), 16)) as [
    number,
    number,
    number,
  ]
  return 0.299 * red + 0.587 * green + 0.114 * blue < 60
}
