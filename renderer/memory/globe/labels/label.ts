import type { Color } from 'three'
import type { LabelBox } from '../layout/label-boxes.ts'

/** A button over the canvas. It's looked at in every frame, so the page is only asked and told what is new. */
export class Label {
  readonly button = document.createElement('button')
  #size: { width: number; height: number } | null = null
  #text = ''
  #color: Color | null = null
  #isShown = false

  constructor(layer: HTMLElement, kind: string) {
    this.button.type = 'button'
    this.button.className = `memory-cosmos-label ${kind}`
    this.button.style.visibility = 'hidden'
    layer.append(this.button)
  }

  /** Whether it's another text than before. */
  setText(text: string): boolean {
    if (text === this.#text) return false
    this.#text = text
    this.button.textContent = text
    this.forgetSize()
    return true
  }

  setColor(color: Color): void {
    if (color !== this.#color) this.button.style.setProperty('--region', `#${color.getHexString()}`)
    this.#color = color
  }

  measure(): { width: number; height: number } {
    this.#size ??= { width: this.button.offsetWidth || 160, height: this.button.offsetHeight || 32 }
    return this.#size
  }

  forgetSize(): void {
    this.#size = null
  }

  show({ x, y }: LabelBox, opacity = 1): void {
    const { style } = this.button
    style.translate = `${Math.round(x)}px ${Math.round(y)}px`
    style.opacity = String(opacity)
    if (!this.#isShown) style.visibility = 'visible'
    this.#isShown = true
  }

  hide(): void {
    if (!this.#isShown) return
    this.#isShown = false
    this.#handOnKeyboard()
    this.button.style.visibility = 'hidden'
  }

  remove(): void {
    this.#handOnKeyboard()
    this.button.remove()
  }

  /** To the stage; otherwise the person would find themselves at the top of the page. */
  #handOnKeyboard(): void {
    if (document.activeElement !== this.button) return
    this.button.parentElement?.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
  }
}
