// One picture of the globe on a 2D canvas. It comes near that of WebGL, without the bloom.
import { Color, MathUtils, SRGBColorSpace, Vector3, type Vector4 } from 'three'
import { DUST_SIZE, SHELL_RADIUS } from '../scene/atmosphere.ts'
import { ARC_POINTS, type Arc, type CosmosPicture, type Marker } from '../scene/cosmos-scene.ts'
import { type FlatView, isValid, type Stroke } from './software-lines.ts'

/** Points and segments a frame, whatever the size of the memory. */
const DECORATION_BUDGET = 22_000
/**
 * The selected file's arcs and the ordinary ones share this. The selected ones are drawn first, so
 * they're the last to be cut short.
 */
const EDGE_BUDGET = 18_000
/** With more points than this in all arcs, they are drawn more coarsely. */
const FINE_EDGE_POINTS = 16_000

/** A canvas has 256 steps a channel: hundreds of lights that are fainter than this would add up to grey. */
const FAINTEST = 0.012

type Sprite = 'glow' | 'cloud'

/**
 * Offsets run from the middle to the rim. Both end at opacity 0, so the square image shows no
 * edge.
 */
const SPRITE_STOPS: Record<Sprite, [offset: number, opacity: number][]> = {
  cloud: [
    [0, 0.5],
    [0.45, 0.3],
    [1, 0],
  ],
  glow: [
    [0, 0.9],
    [0.12, 0.6],
    [0.4, 0.16],
    [1, 0],
  ],
}

/**
 * Half the side of a sprite: it's painted at 64 by 64 and scaled to the size of each marker.
 */
const SPRITE_RADIUS = 32
/** Painted once for each colour of a theme: a gradient for each of a thousand glows would take most of a frame. */
const sprites = { glow: new WeakMap<Color, HTMLCanvasElement>(), cloud: new WeakMap<Color, HTMLCanvasElement>() }

const CENTRE = new Vector3()

/**
 * Serves one picture. The budgets and the colour strings start afresh with each instance, so
 * neither a used-up budget nor a colour adapted to one theme reaches the next frame.
 */
export class SoftwareFrame {
  readonly #context: CanvasRenderingContext2D
  readonly #view: FlatView
  readonly #picture: CosmosPicture
  /**
   * An object rather than a number, because FlatView counts it down in place and what is left
   * carries over from one call to the next. Orbits take their share before the dust.
   */
  readonly #decoration = { left: DECORATION_BUDGET }
  readonly #edges = { left: EDGE_BUDGET }
  readonly #channels = new Map<Color, string>()

  constructor(context: CanvasRenderingContext2D, view: FlatView, picture: CosmosPicture) {
    this.#context = context
    this.#view = view
    this.#picture = picture
  }

  /** The shell, the selected file's arcs, then everything from far to near; lines and dust count as at the centre. */
  draw(): void {
    const { markers, arcs, atmosphere, theme, atmosphereGain } = this.#picture
    const centre = this.#view.project(CENTRE)
    const placed = markers.map(marker => ({ marker, point: this.#view.project(marker.position) }))
    // Farthest first, so that nearer markers are painted over those behind them.
    placed.sort((a, b) => b.point.w - a.point.w)
    // 40,000 points give a stride of 3, and up to 16,000 give 1. With no arcs the quotient is 0,
    // and a stride of 0 would never move along a line.
    const stride = Math.max(1, Math.ceil((arcs.length * ARC_POINTS) / FINE_EDGE_POINTS))

    this.#shell(centre)
    for (const arc of arcs) if (arc.gradient) this.#activeArc(arc)
    // This test and its counterpart at the end split the markers at the centre's distance. One
    // exactly as far away as the centre belongs to the near part, so none is painted twice.
    for (const { marker, point } of placed) if (point.w > centre.w) this.#marker(marker, point)
    for (const { points, tint } of atmosphere.orbits) {
      const { front, back } = this.#view.trace(points, 1, this.#decoration)
      const opacity = theme.orbitOpacity * atmosphereGain
      this.#stroke(back, 0.42, this.#rgba(theme[tint], opacity * 0.2))
      this.#stroke(front, 0.65, this.#rgba(theme[tint], opacity))
    }
    this.#dust()
    for (const arc of arcs) if (!arc.gradient && this.#edges.left > 0) this.#ordinaryArc(arc, stride)
    for (const { marker, point } of placed) if (point.w <= centre.w) this.#marker(marker, point)
  }

  /** On a light surface no colour is so pale that a faint glow of it would be lost. */
  #rgba(color: Color, opacity: number): string {
    let channels = this.#channels.get(color)
    if (!channels) {
      const { h, s, l } = color.getHSL({ h: 0, s: 0, l: 0 }, SRGBColorSpace)
      // On a light theme a colour with saturation 0.2 and lightness 0.8 becomes 0.35 and 0.42 with
      // the same hue. The colour itself isn't touched, as other drawing shares it.
      const shown = this.#picture.theme.light
        ? new Color().setHSL(h, Math.max(s, 0.35), Math.min(l, 0.42), SRGBColorSpace)
        : color
      // Two digits a channel: 0x336699 becomes "51,102,153", to which the opacity is added for
      // each use.
      const hex = shown.getHex(SRGBColorSpace)
      channels = [hex >> 16, (hex >> 8) & 255, hex & 255].join()
      this.#channels.set(color, channels)
    }
    return `rgba(${channels},${MathUtils.clamp(opacity, 0, 1).toFixed(4)})`
  }

  /**
   * All pieces go into one path and are stroked once, so where they cross, a half-clear colour
   * doesn't add up to a darker spot.
   */
  #stroke(strokes: Stroke[], width: number, style: string | CanvasGradient): void {
    if (strokes.length === 0) return
    const context = this.#context
    context.beginPath()
    for (const stroke of strokes) {
      // Lifts the pen between pieces; without it, separate parts of a line would be joined
      // straight across the globe.
      context.moveTo(stroke[0]!, stroke[1]!)
      for (let at = 2; at < stroke.length; at += 2) context.lineTo(stroke[at]!, stroke[at + 1]!)
    }
    context.lineWidth = width
    context.strokeStyle = style
    context.stroke()
  }

  /**
   * The far half gets 0.45 of the opacity, which makes it look as if it were seen through the
   * globe.
   */
  #ordinaryArc({ points }: Arc, stride: number): void {
    const { theme, arcOpacity } = this.#picture
    const { front, back } = this.#view.trace(points, stride, this.#edges)
    this.#stroke(back, 1.15, this.#rgba(theme.ink, arcOpacity * 0.45))
    this.#stroke(front, 1.15, this.#rgba(theme.ink, arcOpacity))
  }

  #activeArc({ points, source, target }: Arc): void {
    const context = this.#context
    const view = this.#view
    const { front, back } = view.trace(points, 1, this.#edges)
    // No target vector is passed, so each call makes its own. With a shared one, both ends would
    // be the last point.
    const [start, end] = [view.projectAt(points, 0), view.projectAt(points, ARC_POINTS - 1)]
    const [from, to] = [source.body.color, target.body.color]
    const halfway = from.clone().lerp(to, 0.5)

    const strokeHalf = (strokes: Stroke[], opacity: number) => {
      let style: string | CanvasGradient = this.#rgba(halfway, opacity)
      // Pixel positions come from dividing by w, so they mean nothing for an end behind the
      // camera. Such an arc keeps the colour halfway between the two and gets no glow.
      if (start.w > 0 && end.w > 0) {
        style = context.createLinearGradient(view.x(start), view.y(start), view.x(end), view.y(end))
        style.addColorStop(0, this.#rgba(from, opacity))
        style.addColorStop(1, this.#rgba(to, opacity))
        context.shadowBlur = 7
        context.shadowColor = this.#rgba(halfway, 0.45 * opacity)
      }
      this.#stroke(strokes, 2.4, style)
      // The shadow belongs to the context, not to the path: left on, it would blur whatever is
      // drawn next.
      context.shadowBlur = 0
      context.shadowColor = 'transparent'
    }
    strokeHalf(back, this.#picture.arcOpacity * 0.45)
    strokeHalf(front, this.#picture.arcOpacity)
  }

  #dust(): void {
    const { atmosphere, theme, atmosphereGain } = this.#picture
    const context = this.#context
    const view = this.#view
    context.fillStyle = this.#rgba(theme.bodyColor, theme.dustOpacity * atmosphereGain)
    view.eachPoint(atmosphere.dust, this.#decoration, (point, inFront) => {
      // A side that works out at 0.3 pixels is raised to 0.8 in front and 0.45 behind, so distant
      // dust doesn't vanish; very near dust stops at 6.
      const side = MathUtils.clamp((DUST_SIZE * view.focalPixels) / point.w, inFront ? 0.8 : 0.45, 6)
      context.globalAlpha = inFront ? 0.85 : 0.22
      context.fillRect(view.x(point) - side / 2, view.y(point) - side / 2, side, side)
    })
    context.globalAlpha = 1
  }

  /** Where something round falls on the canvas; null when it's out of sight. */
  #disc(point: Vector4, radius: number, maxPixels: number): { x: number; y: number; r: number } | null {
    const view = this.#view
    const { width, height } = view
    if (!isValid(point) || point.w <= 0 || Math.abs(point.z) > point.w) return null
    // With 100 focal pixels, a radius of 1 at distance 10 becomes 10 pixels.
    const [x, y, r] = [view.x(point), view.y(point), Math.min(maxPixels, (radius * view.focalPixels) / point.w)]
    // The shell's gradient reaches 1.2 radii, so a disc whose bare edge is just off the canvas may
    // still show.
    const reach = 1.2 * r
    const isOnCanvas = x + reach >= 0 && x - reach <= width && y + reach >= 0 && y - reach <= height
    // On a canvas of 800 by 600, a radius above 3,200 pixels is left out.
    return r > 0 && r <= 4 * Math.max(width, height) && isOnCanvas ? { x, y, r } : null
  }

  #shell(centre: Vector4): void {
    const disc = this.#disc(centre, SHELL_RADIUS, Number.POSITIVE_INFINITY)
    if (!disc) return
    const { x, y, r } = disc
    const { theme, atmosphereGain } = this.#picture
    const { bodyColor, rimColor } = theme
    const strength = (theme.light ? 0.42 : 1) * atmosphereGain
    const stops = [
      [0, bodyColor, 0.025],
      [0.55, bodyColor, 0.05],
      [0.72, rimColor, 0.16],
      [0.8, rimColor, 0.3],
      [0.86, bodyColor, 0.15],
      [1, bodyColor, 0],
    ] as const
    // Offsets run from the small inner circle to the outer one. Offset 0.8, the brightest, has a
    // radius of 0.1 + 0.8 × 1.1 = 0.98 of the disc's, so the light sits at the globe's rim. The
    // inner circle's shift up and left makes the shading uneven.
    const gradient = this.#context.createRadialGradient(x - 0.08 * r, y - 0.12 * r, 0.1 * r, x, y, 1.2 * r)
    for (const [offset, color, opacity] of stops) gradient.addColorStop(offset, this.#rgba(color, opacity * strength))
    this.#context.fillStyle = gradient
    this.#context.fillRect(x - 1.25 * r, y - 1.25 * r, 2.5 * r, 2.5 * r)
  }

  /**
   * The key is the Color object, not its value: a colour changed in place would keep its old
   * sprite. The weak map lets sprites go along with a theme's colours.
   */
  #spriteOf(shape: Sprite, color: Color): HTMLCanvasElement {
    const painted = sprites[shape].get(color)
    if (painted) return painted
    const canvas = Object.assign(document.createElement('canvas'), {
      width: 2 * SPRITE_RADIUS,
      height: 2 * SPRITE_RADIUS,
    })
    const context = canvas.getContext('2d')!
    const gradient = context.createRadialGradient(
      SPRITE_RADIUS,
      SPRITE_RADIUS,
      0,
      SPRITE_RADIUS,
      SPRITE_RADIUS,
      SPRITE_RADIUS,
    )
    for (const [offset, opacity] of SPRITE_STOPS[shape]) gradient.addColorStop(offset, this.#rgba(color, opacity))
    context.fillStyle = gradient
    context.fillRect(0, 0, canvas.width, canvas.height)
    sprites[shape].set(color, canvas)
    return canvas
  }

  #marker({ shape, radius, scale, maxPixels, color, opacity }: Marker, point: Vector4): void {
    // Too faint a marker gives false and one out of sight gives null; the next line stops for
    // both.
    const disc = opacity >= FAINTEST && this.#disc(point, radius * scale, maxPixels)
    if (!disc) return
    const { x, y, r } = disc
    const context = this.#context
    if (shape === 'glow' || shape === 'cloud') {
      // Multiplies the opacities painted into the sprite: 0.5 on a glow gives 0.45 in the middle.
      context.globalAlpha = Math.min(1, opacity)
      context.drawImage(this.#spriteOf(shape, color), x - r, y - r, 2 * r, 2 * r)
      context.globalAlpha = 1
      return
    }

    context.beginPath()
    // An octahedron is drawn as a diamond; fill closes its last side. Other shapes, the ring
    // included, start from a circle.
    if (shape === 'octahedron') {
      context.moveTo(x, y - r)
      context.lineTo(x + r, y)
      context.lineTo(x, y + r)
      context.lineTo(x - r, y)
    } else {
      context.arc(x, y, r, 0, 2 * Math.PI)
    }
    if (shape === 'ring') {
      context.lineWidth = 0.7
      context.strokeStyle = this.#rgba(color, 0.65 * opacity)
      context.stroke()
    } else {
      context.fillStyle = this.#rgba(color, opacity)
      context.fill()
    }
  }
}
