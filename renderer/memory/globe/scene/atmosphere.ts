// The orbit lines and the dust around the sphere of files. A seeded generator places them, so they never change.
import { Euler, Vector3 } from 'three'

export const SHELL_RADIUS = 2.96
export const DUST_SIZE = 0.012

const ORBITS = 92
/** Those after them lie close together, as a band. */
const SCATTERED_ORBITS = 70
const ORBIT_SEGMENTS = 144
const DUST_POINTS = 4700

export interface Atmosphere {
  /** Points as x, y and z in a row. The tint is one of the shell's two colours. */
  orbits: { points: Float32Array; tint: 'bodyColor' | 'rimColor' }[]
  dust: Float32Array
}

function seeded(): () => number {
  let state = 45
  return () => {
    state = (state * 1_664_525 + 1_013_904_223) % 2 ** 32
    return state / 2 ** 32
  }
}

function orbitLine(index: number, value: () => number): Float32Array {
  const inBand = index - SCATTERED_ORBITS
  const rotation =
    inBand < 0
      ? new Euler(Math.PI * value(), 2 * Math.PI * value(), 0.12 * index)
      : new Euler(0.2 + 0.012 * inBand, 0.35 + 0.006 * inBand, 0.3)
  const points = new Float32Array((ORBIT_SEGMENTS + 1) * 3)
  const point = new Vector3()
  for (let step = 0; step <= ORBIT_SEGMENTS; step++) {
    const t = (2 * Math.PI * step) / ORBIT_SEGMENTS
    const radius = SHELL_RADIUS + 0.016 * Math.sin(11 * t + 0.2 * index)
    point.set(radius * Math.cos(t), radius * Math.sin(t), 0.06 * Math.sin(7 * t + 0.2 * index))
    point.applyEuler(rotation).toArray(points, step * 3)
  }
  return points
}

export function buildAtmosphere(): Atmosphere {
  const value = seeded()
  const orbits = Array.from({ length: ORBITS }, (_, index) => ({
    points: orbitLine(index, value),
    tint: (index + 1) % 3 === 0 ? ('bodyColor' as const) : ('rimColor' as const),
  }))
  const dust = new Float32Array(DUST_POINTS * 3)
  for (let index = 0; index < DUST_POINTS; index++) {
    const y = 2 * value() - 1
    const angle = 2 * Math.PI * value()
    const radius = 2.95 + 0.1 * (value() - 0.5)
    const ring = Math.sqrt(1 - y * y) * radius
    dust.set([ring * Math.cos(angle), y * radius, ring * Math.sin(angle)], index * 3)
  }
  return { orbits, dust }
}
