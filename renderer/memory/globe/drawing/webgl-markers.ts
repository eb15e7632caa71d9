// All markers of one shape are drawn in one call, as instances of it.
import {
  type BufferGeometry,
  CanvasTexture,
  CircleGeometry,
  DynamicDrawUsage,
  InstancedBufferGeometry,
  InstancedInterleavedBuffer,
  InterleavedBufferAttribute,
  LinearFilter,
  Mesh,
  OctahedronGeometry,
  PlaneGeometry,
  RingGeometry,
  ShaderMaterial,
  SRGBColorSpace,
} from 'three'
import { type CosmosPicture, type Marker, RING } from '../scene/cosmos-scene.ts'
import { blendingOf, Layer, roomFor, SEE_THROUGH } from './webgl-layer.ts'

/** For each instance: its centre and size, then its colour and opacity. */
const NUMBERS = 8
const GLOW_PIXELS = 96
/**
 * Pairs of distance from the middle, as a share of the radius, and opacity. With a radius of 48
 * pixels, the third stop lies about 17 pixels out at 34%; the corners beyond the circle take the
 * last stop and stay clear.
 */
const GLOW_STOPS = [
  [0, 1],
  [0.12, 0.96],
  [0.36, 0.34],
  [1, 0],
] as const

/**
 * A model that faces the camera gets its corners added after the view transform, so it stays
 * parallel to the screen. Otherwise they are added in the scene's own space, and the shape is seen
 * from a different side as the camera moves round.
 */
const MARKER = {
  vertexShader: `
    attribute vec4 place;
    attribute vec4 paint;
    uniform bool facesCamera;
    varying vec4 tint;
    varying vec2 spot;
    void main() {
      vec3 corner = position * place.w;
      tint = paint;
      spot = uv;
      gl_Position = projectionMatrix * (facesCamera
        ? modelViewMatrix * vec4(place.xyz, 1.0) + vec4(corner, 0.0)
        : modelViewMatrix * vec4(place.xyz + corner, 1.0));
    }`,
  fragmentShader: `
    uniform bool glows;
    uniform sampler2D glow;
    varying vec4 tint;
    varying vec2 spot;
    void main() {
      gl_FragColor = vec4(tint.rgb, glows ? tint.a * texture2D(glow, spot).a : tint.a);
    }`,
}

/** White, fading from its middle; blank where nothing can be painted. */
function glowTexture(): CanvasTexture {
  const canvas = Object.assign(document.createElement('canvas'), { width: GLOW_PIXELS, height: GLOW_PIXELS })
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (context) {
    const middle = GLOW_PIXELS / 2
    const gradient = context.createRadialGradient(middle, middle, 0, middle, middle, middle)
    for (const [offset, opacity] of GLOW_STOPS) gradient.addColorStop(offset, `rgba(255,255,255,${opacity})`)
    context.fillStyle = gradient
    context.fillRect(0, 0, GLOW_PIXELS, GLOW_PIXELS)
  }
  // Without mipmaps the minifying filter must be one that doesn't ask for them, as the default one
  // does.
  return Object.assign(new CanvasTexture(canvas), {
    colorSpace: SRGBColorSpace,
    generateMipmaps: false,
    minFilter: LinearFilter,
  })
}

/**
 * Sprites differ in three ways: they take their opacity from the glow texture, they follow the
 * theme's blending, and their size is the scale alone.
 */
const isSprite = (shape: Marker['shape']) => shape === 'glow' || shape === 'cloud'

interface Batch {
  shape: Marker['shape']
  /** Of size 1: a sprite's side, or else the radius. */
  model: BufferGeometry
  /**
   * Starts with an empty geometry, which grow() replaces once there are markers to draw.
   */
  mesh: Mesh<InstancedBufferGeometry, ShaderMaterial>
  instances?: InstancedInterleavedBuffer
}

export class MarkerLayer extends Layer {
  /**
   * Must stand before the batches, whose uniforms take it while the fields are being set up.
   */
  readonly #glow = glowTexture()
  /**
   * The order is that of drawing: clouds lie beneath everything else and rings on top, as there is
   * no depth test to decide it.
   */
  readonly #batches = [
    this.#batch('cloud', new PlaneGeometry()),
    this.#batch('glow', new PlaneGeometry()),
    // An unlit sphere is a disc from every side.
    this.#batch('sphere', new CircleGeometry(1, 20)),
    this.#batch('octahedron', new OctahedronGeometry()),
    this.#batch('ring', new RingGeometry(RING.inner / RING.outer, 1, 32)),
  ]

  show(picture: CosmosPicture): void {
    const byShape = Map.groupBy(picture.markers, ({ shape }) => shape)
    for (const batch of this.#batches) {
      const markers = byShape.get(batch.shape)
      // A shape without markers is hidden but keeps its buffer for later. This also keeps the
      // empty geometry of a batch that was never filled from being drawn.
      batch.mesh.visible = markers !== undefined
      if (markers) fill(batch, markers)
      if (isSprite(batch.shape)) batch.mesh.material.blending = blendingOf(picture)
    }
  }

  override dispose(): void {
    // Disposing of a material doesn't free the textures in its uniforms, so the shared glow needs
    // a call of its own.
    super.dispose()
    this.#glow.dispose()
  }

  #batch(shape: Marker['shape'], model: BufferGeometry): Batch {
    // Each batch has its own uniforms object, though all point to one texture. Only the octahedron
    // has depth to show, so it alone isn't turned to the camera.
    const uniforms = {
      glow: { value: this.#glow },
      glows: { value: isSprite(shape) },
      facesCamera: { value: shape !== 'octahedron' },
    }
    const material = new ShaderMaterial({ ...MARKER, ...SEE_THROUGH, uniforms })
    return { shape, model, mesh: this.add(new Mesh(new InstancedBufferGeometry(), material)) }
  }
}

function fill(batch: Batch, markers: Marker[]): void {
  // A buffer that is large enough is used again, and none ever shrinks. 65 markers get room for
  // 128, so a later 100 fit without a new one.
  const instances =
    batch.instances && batch.instances.count >= markers.length ? batch.instances : grow(batch, markers.length)
  const numbers = instances.array
  for (const [index, { shape, position, radius, scale, color, opacity }] of markers.entries()) {
    // The third marker, at index 2, starts at 16: centre in 16 to 18, size in 19, colour in 20 to
    // 22, opacity in 23.
    const at = index * NUMBERS
    position.toArray(numbers, at)
    numbers[at + 3] = isSprite(shape) ? scale : radius * scale
    color.toArray(numbers, at + 4)
    numbers[at + 7] = opacity
  }
  // The range is counted in numbers, not in markers: 3 markers upload 24 numbers, and the unused
  // rest of the buffer is left out.
  instances.addUpdateRange(0, markers.length * NUMBERS)
  instances.needsUpdate = true
  // Markers of an earlier, longer list may still lie behind these; the count keeps them from being
  // drawn.
  batch.mesh.geometry.instanceCount = markers.length
}

function grow(batch: Batch, count: number): InstancedInterleavedBuffer {
  const { mesh, model } = batch
  const instances = new InstancedInterleavedBuffer(new Float32Array(roomFor(count) * NUMBERS), NUMBERS)
  batch.instances = instances.setUsage(DynamicDrawUsage)
  // The larger buffer comes with a new geometry, so the old one's GPU buffers are released first.
  // The model's arrays stay in memory and are uploaded again with the new geometry.
  mesh.geometry.dispose()
  // Both attributes read the same eight numbers of an instance: place the first four, paint the
  // four from offset 4.
  mesh.geometry = new InstancedBufferGeometry()
    .setIndex(model.index)
    .setAttribute('position', model.getAttribute('position'))
    .setAttribute('uv', model.getAttribute('uv'))
    .setAttribute('place', new InterleavedBufferAttribute(instances, 4, 0))
    .setAttribute('paint', new InterleavedBufferAttribute(instances, 4, 4))
  return instances
}
