// Draws a picture of the globe with WebGL, and lets its bright parts bloom.
import { HalfFloatType, type PerspectiveCamera, Scene, Vector2, WebGLRenderer, WebGLRenderTarget } from 'three'
import { EffectComposer } from 'three/addons/postprocessing/EffectComposer.js'
import { RenderPass } from 'three/addons/postprocessing/RenderPass.js'
import { ShaderPass } from 'three/addons/postprocessing/ShaderPass.js'
import { UnrealBloomPass } from 'three/addons/postprocessing/UnrealBloomPass.js'
import type { CosmosPicture } from '../scene/cosmos-scene.ts'
import { ArcLayer } from './webgl-arcs.ts'
import { AtmosphereLayer } from './webgl-atmosphere.ts'
import { MarkerLayer } from './webgl-markers.ts'

/**
 * Turns linear light into sRGB for a canvas that the page shows through. The colour is converted apart from its
 * coverage, or everything faint would turn white on a light page. Faint coverage is raised a little.
 */
const OUTPUT = {
  uniforms: { tDiffuse: { value: null } },
  vertexShader: `
    varying vec2 place;
    void main() {
      place = uv;
      gl_Position = vec4(position.xy, 0.0, 1.0);
    }`,
  fragmentShader: `
    uniform sampler2D tDiffuse;
    varying vec2 place;
    void main() {
      vec4 light = texture2D(tDiffuse, place);
      float coverage = clamp(light.a, 0.0, 1.0);
      vec3 color = sRGBTransferOETF(vec4(min(light.rgb / max(coverage, 1e-4), 1.0), 1.0)).rgb;
      // A little noise, so that wide faint gradients show no steps.
      float noise = fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715)))) - 0.5;
      float alpha = clamp(pow(coverage, 0.88) + noise / 255.0, 0.0, 1.0);
      gl_FragColor = vec4(color * alpha, alpha);
    }`,
}

export class CosmosWebGLRenderer {
  readonly backend = 'webgl'
  readonly domElement: HTMLCanvasElement
  readonly #renderer: WebGLRenderer
  readonly #chain: EffectComposer
  readonly #scene = new Scene()
  readonly #scenePass = new RenderPass(this.#scene, null as never)
  readonly #bloom = new UnrealBloomPass(new Vector2(1, 1), 0.65, 0.6, 0.25)
  readonly #output = new ShaderPass(OUTPUT)
  /** Drawn in this order, one over the other. */
  readonly #layers = [new AtmosphereLayer(), new ArcLayer(), new MarkerLayer()]

  /** Null where there is no WebGL. */
  static create(): CosmosWebGLRenderer | null {
    const attributes = { alpha: true, depth: false, antialias: false, powerPreference: 'low-power' } as const
    let context: WebGL2RenderingContext | null = null
    try {
      context = document.createElement('canvas').getContext('webgl2', attributes) as WebGL2RenderingContext | null
      return context && new CosmosWebGLRenderer(context)
    } catch (failure) {
      console.warn('[tallowmere] the memory globe does without WebGL:', failure)
      context?.getExtension('WEBGL_lose_context')?.loseContext()
      return null
    }
  }

  private constructor(context: WebGL2RenderingContext) {
    this.domElement = context.canvas as HTMLCanvasElement
    this.#renderer = new WebGLRenderer({ canvas: this.domElement, context, alpha: true })
    this.#renderer.sortObjects = false
    this.#renderer.setClearColor(0, 0)
    // Edges are smoothed here: the canvas itself gets only the finished picture.
    const target = new WebGLRenderTarget(1, 1, { type: HalfFloatType, samples: 4, depthBuffer: false })
    this.#chain = new EffectComposer(this.#renderer, target)
    this.#output.needsSwap = false
    for (const pass of [this.#scenePass, this.#bloom, this.#output]) this.#chain.addPass(pass)
    for (const { group } of this.#layers) this.#scene.add(group)
  }

  get isLost(): boolean {
    return this.#renderer.getContext().isContextLost()
  }

  setPixelRatio(ratio: number): void {
    this.#renderer.setPixelRatio(ratio)
    this.#chain.setPixelRatio(ratio)
  }

  setSize(width: number, height: number): void {
    this.#renderer.setSize(width, height)
    this.#chain.setSize(width, height)
  }

  render(picture: CosmosPicture, camera: PerspectiveCamera): void {
    for (const layer of this.#layers) layer.show(picture)
    this.#scenePass.camera = camera
    this.#bloom.strength = picture.theme.bloom
    this.#chain.render()
  }

  dispose(): void {
    for (const part of [...this.#layers, ...this.#chain.passes, this.#chain, this.#renderer]) part.dispose()
    // A page may have only a few contexts, and the globe is built anew with every change of the memory.
    if (!this.isLost) this.#renderer.forceContextLoss()
  }
}
