/*
 * Draws each picture on a 2D canvas of its own, through a fresh FlatView and SoftwareFrame. The
 * size is kept in CSS pixels and the ratio apart from it, so either can change and the canvas is
 * sized again from both.
 */
import { MathUtils, type PerspectiveCamera } from 'three'
import type { CosmosPicture } from '../scene/cosmos-scene.ts'
import { SoftwareFrame } from './software-frame.ts'
import { FlatView } from './software-lines.ts'

const finiteOr1 = (value: number) => (Number.isFinite(value) ? value : 1)

/** Stands in for WebGL where there is none, or when its context is lost. */
export class CosmosSoftwareRenderer {
  readonly domElement = document.createElement('canvas')
  #context = this.domElement.getContext('2d')
  #pixelRatio = 1
  #width = 1
  #height = 1

  get backend(): 'software' | 'unavailable' {
    return this.#context ? 'software' : 'unavailable'
  }

  setPixelRatio(ratio: number): void {
    this.#pixelRatio = MathUtils.clamp(finiteOr1(ratio), 0.5, 1.5)
    this.setSize(this.#width, this.#height)
  }

  setSize(width: number, height: number): void {
    const canvas = this.domElement
    this.#width = Math.max(1, finiteOr1(width))
    this.#height = Math.max(1, finiteOr1(height))
    canvas.width = Math.round(this.#width * this.#pixelRatio)
    canvas.height = Math.round(this.#height * this.#pixelRatio)
    canvas.style.width = `${this.#width}px`
    canvas.style.height = `${this.#height}px`
  }

  render(picture: CosmosPicture, camera: PerspectiveCamera): void {
    const context = this.#context
    if (!context) return
    // Sizing a canvas resets its context, so the scale is set for each frame; the drawing then
    // measures in CSS pixels.
    context.setTransform(this.#pixelRatio, 0, 0, this.#pixelRatio, 0, 0)
    context.clearRect(0, 0, this.#width, this.#height)
    // On a dark theme overlapping lights brighten each other.
    context.globalCompositeOperation = picture.theme.light ? 'source-over' : 'screen'
    new SoftwareFrame(context, new FlatView(camera, this.#width, this.#height), picture).draw()
    context.globalCompositeOperation = 'source-over'
  }

  dispose(): void {
    // A render after this does nothing, and the empty canvas gives up its pixels.
    this.#context = null
    this.domElement.width = 0
    this.domElement.height = 0
  }
}
