/*
 * Tests the globe by what it hands to the software renderer, whose `render` is replaced by a mock:
 * the picture with its markers and arcs, and the camera. `globe` sets up a stage and a sample
 * graph, reports the stage's size and waits for the first picture; its helpers then read the last
 * picture, the visible labels in the layer and the callbacks in `told`. Time is faked, so frames
 * and camera moves go on only when a test advances it, mostly through `settle`.
 */
import { fireEvent } from '@testing-library/react'
import { Vector3 } from 'three'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { sampleGraph } from '../fixture/graph.ts'
import { MemoryCosmosRenderer } from './cosmos-renderer.ts'
import { CosmosSoftwareRenderer } from './drawing/software-renderer.ts'
import type { CosmosViewState } from './scene/cosmos-view.ts'

beforeEach(() => void vi.useFakeTimers())

/** A globe on a stage of 1600 by 1200 pixels, whose pictures are kept instead of painted. */
function globe(...graph: Parameters<typeof sampleGraph>) {
  const render = vi.spyOn(CosmosSoftwareRenderer.prototype, 'render').mockImplementation(() => {})
  // Each label measures 40 by 20 pixels, which decides how many find room. The test of merging
  // badges replaces these sizes.
  vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(40)
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(20)
  const observe = vi.spyOn(globalThis, 'ResizeObserver')
  const stage = document.body.appendChild(document.createElement('div'))
  Object.defineProperties(stage, { clientWidth: { value: 1600 }, clientHeight: { value: 1200 } })
  const layer = stage.appendChild(document.createElement('div'))
  const told = {
    select: vi.fn(),
    category: vi.fn(),
    hoverCategory: vi.fn(),
    browseCategory: vi.fn(),
    backend: vi.fn(),
    ready: vi.fn(),
  }
  const renderer = new MemoryCosmosRenderer(stage, layer, sampleGraph(...graph), told)
  onTestFinished(() => {
    renderer.dispose()
    stage.remove()
  })
  // Longer than the camera's move of 650 ms, so a move begun before it has ended after it.
  const settle = () => void vi.advanceTimersByTime(1000)
  const shown = (kind: string) =>
    [...layer.querySelectorAll<HTMLElement>(`.memory-cosmos-${kind}`)].filter(
      ({ style }) => style.visibility === 'visible',
    )
  const picture = () => render.mock.lastCall![0]
  // Calls the callback that the renderer gave to its observer, as the browser would once the stage
  // has a size.
  observe.mock.lastCall![0]([], null as never)
  settle()
  // The camera is taken once but stays the live object, so its position can be read right after a
  // gesture, without a new picture.
  return {
    renderer,
    stage,
    told,
    render,
    settle,
    shown,
    picture,
    canvas: stage.querySelector('canvas')!,
    camera: render.mock.lastCall![1],
    markers: (shape: string) => picture().markers.filter(marker => marker.shape === shape),
    // Fields left out are reset and not kept: `update({})` clears an earlier selection, category
    // and highlight.
    update(state: Partial<CosmosViewState>) {
      renderer.update({ selected: null, highlighted: new Set(), category: null, hoveredCategory: null, ...state })
      settle()
    },
  }
}

test('it draws only on demand, and leaves nothing behind', () => {
  const { renderer, render, told, stage, settle } = globe({ a: 30 })
  render.mockClear()
  settle()
  expect(render).not.toHaveBeenCalled()
  // Two gestures before the next frame must share one picture.
  renderer.orbit(0.1, 0)
  renderer.zoom(1.2)
  settle()
  expect([render.mock.calls.length, told.ready.mock.calls.length]).toEqual([1, 1])

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  told.backend.mockClear()
  // From here on drawing fails. The renderer has to report that once and remove its canvas and
  // buttons, and the later `zoom` must neither report again nor leave a timer behind.
  render.mockImplementation(() => {
    throw new Error('No memory')
  })
  renderer.focus('a')
  settle()
  renderer.zoom(2)
  expect(told.backend.mock.calls).toEqual([['unavailable']])
  expect([stage.querySelectorAll('canvas, button').length, vi.getTimerCount()]).toEqual([0, 0])
})

test('the camera moves smoothly, and keeps off the poles and within its distances', () => {
  const { renderer, camera, settle } = globe({ a: 3, b: 2 })
  expect(camera.position.distanceTo(new Vector3(0, 0, 8.7))).toBeCloseTo(0)
  renderer.revealSelection('b/000.md')
  // Half of 650 ms, where the easing is at one half, so the distance is the mean of 8.7 and 8.98,
  // which is 8.84. The loose precision allows for a last frame slightly before that moment.
  vi.advanceTimersByTime(325)
  const halfway = camera.position.clone()
  expect(halfway.length()).toBeCloseTo((8.7 + 8.98) / 2, 1)
  settle()
  expect(camera.position.distanceTo(halfway)).toBeGreaterThan(1)
  // Far past the pole: the angle from the vertical would be negative, and is held at 0.1.
  renderer.orbit(0, -9)
  expect(camera.position.angleTo(new Vector3(0, 1, 0))).toBeCloseTo(0.1)
  for (const [factor, distance] of [
    [1000, 0.85],
    [0.001, 60],
  ] as const) {
    // A factor of 1000 would bring the camera to about 0.009, held at 0.85; then 0.001 would take
    // it to 850, held at 60.
    renderer.zoom(factor)
    expect(camera.position.length()).toBeCloseTo(distance)
  }
})

test('with reduced motion the camera jumps', () => {
  // Has to stand before `globe`, because the camera asks for the preference when it is
  // constructed.
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }))
  const { renderer, camera } = globe({ a: 3, b: 2 })
  renderer.revealSelection('b/000.md')
  // Read without `settle`: the move must be complete when the call returns.
  expect(camera.position.length()).toBeCloseTo(8.98)
})

test('a selection shows its neighbourhood alone, and light is rationed in a crowd', () => {
  const everyOther = Array.from({ length: 23 }, (_, index) => `a/${String(index).padStart(3, '0')}.md`)
  const links = { 'a/000.md': everyOther, 'a/001.md': everyOther, 'a/005.md': ['b/000.md'] }
  const { update, picture, markers, shown } = globe({ a: 23, b: 1 }, links)
  update({ category: 'a' })
  expect([markers('cloud').length, shown('region').length]).toEqual([9, 0])
  // The 23 glows share the light of 16, so each has 16/23 of its base opacity.
  expect(markers('glow')[0]!.opacity / markers('glow')[0]!.baseOpacity).toBeCloseTo(16 / 23)
  expect(markers('cloud')[0]!.opacity).toBeCloseTo((0.23 * 4) / 8)
  // Opacity times number stays at the light of 24 arcs of 0.24, so more arcs make each one
  // fainter.
  expect(picture().arcOpacity * picture().arcs.length).toBeCloseTo(0.24 * 24)

  // Links count in both directions: 000 and 001 lead to this file, and it leads to b/000. That
  // makes four files and three arcs, with one ring for the selection.
  update({ selected: 'a/005.md' })
  expect(
    shown('file')
      .map(({ dataset }) => dataset.node)
      .sort(),
  ).toEqual(['a/000.md', 'a/001.md', 'a/005.md', 'b/000.md'])
  expect([markers('sphere').length, markers('ring').length, picture().arcs.length]).toEqual([4, 1, 3])
  expect([picture().arcOpacity, picture().atmosphereGain]).toEqual([0.95, 0.85])
})

test('a file is picked by a click and not by a drag, and stays hovered on the way to its name', () => {
  const { canvas, told, shown, settle, renderer } = globe({ a: 1 })
  const at = (clientX: number) => ({ clientX, clientY: 600, pointerType: 'mouse' })
  // OrbitControls captures the pointer on a press and releases it afterwards, so the canvas needs
  // both methods.
  canvas.setPointerCapture = canvas.releasePointerCapture = () => {}
  // The stage's middle is at 800. The first pair ends there but has moved 6 pixels, more than the
  // 5 of a click; the second doesn't move but misses the file by being 15 away; only the third, 4
  // pixels long, picks it.
  for (const [from, to] of [
    [806, 800],
    [815, 815],
    [810, 814],
  ] as const) {
    fireEvent.pointerDown(canvas, at(from))
    fireEvent.pointerUp(canvas, at(to))
  }
  expect(told.select.mock.calls).toEqual([['a/000.md']])

  renderer.zoom(0.8)
  settle()
  expect(shown('file')).toEqual([])
  const heading = shown('region')[0]!.style.translate
  fireEvent.pointerMove(canvas, at(800))
  settle()
  canvas.dispatchEvent(new Event('pointerleave'))
  // The name has to outlast the pointer's way from the canvas to it. Entering it then keeps the
  // hover through a whole `settle`, and leaving it ends the hover.
  vi.advanceTimersByTime(150)
  shown('file')[0]!.onpointerenter!(null as never)
  settle()
  expect([shown('file').length, shown('region')[0]!.style.translate]).toEqual([1, heading])
  shown('file')[0]!.onpointerleave!(null as never)
  settle()
  expect(shown('file')).toEqual([])
})

test('clusters account for every file, open on approach, and spare what has changed', () => {
  const { shown, markers, update, settle, told } = globe({ a: 400 })
  const counts = () => shown('cluster').map(({ textContent }) => Number(textContent))
  const folded = () => counts().reduce((sum, count) => sum + count, 0)
  expect([folded(), markers('sphere').length]).toEqual([400, counts().length])
  expect(counts().length).toBeLessThanOrEqual(6)

  const changed = Array.from({ length: 150 }, (_, index) => `a/${String(index).padStart(3, '0')}.md`)
  update({ highlighted: new Set(changed.slice(0, 3)) })
  // Changed files step out of their clusters: 397 remain folded and 3 stand alone, together 400
  // again.
  expect([folded(), shown('file.is-changed').length, markers('ring').length]).toEqual([397, 3, 3])
  update({ highlighted: new Set(changed) })
  // With 150 changed files the names and headings together stop at 100.
  expect(shown('file').length + shown('region').length).toBe(100)
  update({ selected: 'a/000.md' })
  expect(counts()).toEqual([])

  update({})
  fireEvent.keyDown(shown('cluster')[0]!, { key: 'Enter', shiftKey: true })
  expect(told.browseCategory.mock.calls).toEqual([['a']])
  const largest = Math.max(...counts())
  fireEvent.click(shown('cluster')[0]!)
  settle()
  expect(Math.max(...counts())).toBeLessThan(largest)
})

test('badges without room merge upward until they fit, and part again when the camera is moved', () => {
  const { renderer, shown, markers, update, settle } = globe({ a: 400 })
  const atFirst = shown('cluster').length
  // Two badges of 1300 pixels can't stand side by side on a stage of 1600, so clusters must merge,
  // yet their counts still add up to 400.
  const width = vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(1300)
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(400)
  update({})
  const counts = shown('cluster').map(({ textContent }) => Number(textContent))
  expect(counts.length).toBeLessThan(atFirst)
  expect([counts.reduce((sum, count) => sum + count, 0), markers('sphere').length]).toEqual([400, counts.length])

  width.mockReturnValue(40)
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(20)
  update({})
  // Room alone doesn't part them again; that takes the zoom below.
  expect(shown('cluster').length).toBe(counts.length)
  renderer.zoom(1.6)
  settle()
  expect(shown('cluster').length).toBeGreaterThan(counts.length)
})

test('clusters that leave the stage never swallow those that the camera comes near', () => {
  const { renderer, shown, settle } = globe({ a: 5000 })
  const largest = () => Math.max(...shown('cluster').map(({ textContent }) => Number(textContent)))
  const fromAfar = largest()
  renderer.zoom(2.4)
  for (let turn = 0; turn < 5; turn++) {
    renderer.orbit(0.05, 0.03)
    settle()
    // With no cluster in sight the maximum would be -Infinity and pass the next check, so this one
    // rules that out.
    expect(largest()).toBeGreaterThan(0)
    expect(largest()).toBeLessThan(fromAfar / 10)
  }
})

test('bodies have their full size, and give way only in a crowd', () => {
  const { renderer, markers, update } = globe({ crowd: 3000, few: 200, skills: 1 })
  renderer.zoom(0.3)
  update({ category: 'skills' })
  const radii = markers('sphere').map(({ radius, scale }) => radius * scale)
  // The drawn size is radius times scale. The counts match the folders of 200 and 3000, so a crowd
  // in one folder must not shrink the bodies of another.
  expect(radii.filter(radius => radius === 0.039).length).toBe(200)
  expect(radii.filter(radius => radius < 0.012).length).toBe(3000)
})
