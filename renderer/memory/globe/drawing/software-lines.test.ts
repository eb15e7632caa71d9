/*
 * Checks where FlatView.trace cuts, parts and stops a line, with a camera simple enough to work
 * out the pixels by hand.
 */
import { PerspectiveCamera } from 'three'
import { expect, test } from 'vitest'
import { FlatView } from './software-lines.ts'

test('a line is cut where it leaves the sight, parted between the halves, and ends with its budget', () => {
  // At distance 10 one unit is 10 pixels, so x = 1 lands at 110.
  const camera = new PerspectiveCamera(90, 1, 1, 100)
  camera.position.z = 10
  const view = new FlatView(camera, 200, 200)
  function trace(points: number[][], stride = 1, left = 100) {
    const { front, back } = view.trace(new Float32Array(points.flat()), stride, { left })
    return [front, back].map(strokes => strokes.map(stroke => stroke.map(Math.round).join()))
  }
  // The near plane cuts this at distance 1, where x = 0.5 is 50 pixels from the middle.
  expect(
    trace([
      [0.5, 0, 0],
      [0.5, 0, 20],
    ]),
  ).toEqual([['105,100,150,100'], []])
  expect(
    trace([
      [0, 0, 11],
      [1, 0, 20],
      [Number.NaN, 0, 0],
      [0, 0, 0],
    ]),
  ).toEqual([[], []])
  expect(
    trace([
      [0, 0, 5],
      [1, 0, 0],
      [2, 0, -10],
    ]),
  ).toEqual([['100,100,110,100'], ['110,100,110,100']])
  const straight = [0, 1, 2, 3].map(x => [x, 0, 0])
  expect(trace(straight, 2)).toEqual([['100,100,120,100,130,100'], []])
  expect(trace(straight, 1, 1)).toEqual([['100,100,110,100'], []])
})
