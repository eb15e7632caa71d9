// The globe's colours follow the page: its accent gives the hues, its surface decides between ink and light.
import { Color, SRGBColorSpace } from 'three'

const GOLDEN_RATIO = (Math.sqrt(5) - 1) / 2

const ON_LIGHT = { shellStrength: 0.45, bloom: 0.08, orbitOpacity: 0.13, dustOpacity: 0.42 }
const ON_DARK = { shellStrength: 1, bloom: 0.65, orbitOpacity: 0.14, dustOpacity: 0.7 }

export type CosmosTheme = ReturnType<typeof cosmosTheme>

/** The first region has the accent's hue; each further one lies far from those before it. */
const regionHue = (accentHue: number, index: number) => (accentHue + index * GOLDEN_RATIO) % 1

/** A `Color` holds linear channels. */
const isLightSurface = ({ r, g, b }: Color) => 0.2126 * r + 0.7152 * g + 0.0722 * b > 0.35

const hsl = (hue: number, saturation: number, lightness: number) =>
  new Color().setHSL(hue % 1, saturation, lightness, SRGBColorSpace)

export function cosmosTheme({ surface, accent, ink }: Record<'surface' | 'accent' | 'ink', Color>, regions: string[]) {
  const light = isLightSurface(surface)
  const hue = accent.getHSL({ h: 0, s: 0, l: 0 }, SRGBColorSpace).h
  const regionColor = (index: number) => hsl(regionHue(hue, index), light ? 0.48 : 0.62, light ? 0.37 : 0.73)
  const colors = new Map(regions.map((name, index) => [name, regionColor(index)]))
  return {
    /** On a light surface things are painted over each other; on a dark one their light adds up. */
    light,
    accent,
    /** Of ordinary arcs. */
    ink,
    colorOf: (region: string) => colors.get(region) ?? accent,
    bodyColor: hsl(hue, 0.58, light ? 0.4 : 0.64),
    rimColor: hsl(hue + 0.12, 0.62, light ? 0.35 : 0.76),
    ...(light ? ON_LIGHT : ON_DARK),
  }
}

/** What a colour variable comes to inside the stage, in whatever syntax it's written. */
function token(stage: HTMLElement, name: string): Color {
  const probe = document.createElement('span')
  probe.hidden = true
  probe.style.color = `var(${name})`
  stage.append(probe)
  const { color } = getComputedStyle(probe)
  probe.remove()

  const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return new Color(color)
  context.fillStyle = color
  context.fillRect(0, 0, 1, 1)
  const [r = 0, g = 0, b = 0] = context.getImageData(0, 0, 1, 1).data
  return new Color().setRGB(r / 255, g / 255, b / 255, SRGBColorSpace)
}

export const readTheme = (stage: HTMLElement, regions: string[]) =>
  cosmosTheme(
    { surface: token(stage, '--surface'), accent: token(stage, '--accent'), ink: token(stage, '--text-2') },
    regions,
  )
