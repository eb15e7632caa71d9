// Tells clicks and hovering on the canvas from the drags that turn the globe.
const LONGEST_CLICK = 5

interface PointerActions {
  /** Both in pixels of the canvas. */
  click(x: number, y: number): void
  hover(x: number, y: number): void
  leave(): void
}

/** Until the signal is aborted. */
export function followPointer(
  canvas: HTMLCanvasElement,
  { click, hover, leave }: PointerActions,
  signal: AbortSignal,
): void {
  let pressed: PointerEvent | null = null
  function at({ clientX, clientY }: PointerEvent): [x: number, y: number] {
    const { left, top } = canvas.getBoundingClientRect()
    return [clientX - left, clientY - top]
  }
  function onPointerDown(event: PointerEvent) {
    pressed = event
  }
  function onPointerUp(event: PointerEvent) {
    const start = pressed
    pressed = null
    if (start && Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) <= LONGEST_CLICK)
      click(...at(event))
  }
  canvas.addEventListener('pointerdown', onPointerDown, { signal })
  canvas.addEventListener('pointerup', onPointerUp, { signal })
  canvas.addEventListener('pointermove', event => event.buttons === 0 && hover(...at(event)), { signal })
  canvas.addEventListener('pointerleave', leave, { signal })
}
