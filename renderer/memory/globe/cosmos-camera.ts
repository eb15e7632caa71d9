// The camera over the globe: the person's gestures, its own smooth moves, and where a point falls on the stage.
import { MathUtils, PerspectiveCamera, Quaternion, Spherical, Vector3 } from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'
import { FIELD_OF_VIEW } from './layout/camera-places.ts'

const MOVE_MS = 650
const NEAREST = 0.85
const FARTHEST = 60
/** How near the keys may come to a pole. */
const POLE_GAP = 0.1

interface Place {
  position: Vector3
  /** What the camera looks at, and turns around. */
  target: Vector3
}

interface CameraListeners {
  /** The picture is out of date. */
  change(): void
  /** The person has begun to drag or zoom. */
  gesture(): void
}

export class CosmosCamera {
  readonly lens = new PerspectiveCamera(FIELD_OF_VIEW, 1, 0.1, 150)
  readonly position = this.lens.position.set(0, 0, 11)
  readonly reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  /** Of the stage, in pixels. */
  width = 1
  height = 1
  readonly #controls = new OrbitControls(this.lens)
  readonly #changed: () => void
  #transition: { began: number; from: Place; to: Place } | null = null

  constructor({ change, gesture }: CameraListeners) {
    this.#changed = change
    Object.assign(this.#controls, { enablePan: false, minDistance: NEAREST, maxDistance: FARTHEST, rotateSpeed: 0.45 })
    this.#controls.addEventListener('change', change)
    this.#controls.addEventListener('start', () => {
      this.#transition = null
      gesture()
    })
  }

  get target(): Vector3 {
    return this.#controls.target
  }

  get isMoving(): boolean {
    return this.#transition !== null
  }

  /** How many pixels one unit measures at a distance of one. */
  get focalPixels(): number {
    return this.height / (2 * Math.tan(MathUtils.degToRad(this.lens.fov / 2)))
  }

  /** Follows the gestures on a canvas, until `detach`. */
  attach(canvas: HTMLCanvasElement): void {
    this.#controls.connect(canvas)
  }

  detach(): void {
    if (this.#controls.domElement) this.#controls.disconnect()
    this.#controls.domElement = null
  }

  resize(width: number, height: number): void {
    this.width = Math.max(1, width)
    this.height = Math.max(1, height)
    this.lens.aspect = this.width / this.height
    this.lens.updateProjectionMatrix()
  }

  /** Pixels from the stage's left and top, and a depth that is in sight from -1 to 1. */
  project(point: Vector3, into = new Vector3()): Vector3 {
    into.copy(point).project(this.lens)
    return into.set(((into.x + 1) / 2) * this.width, ((1 - into.y) / 2) * this.height, into.z)
  }

  /** Whether a projected point lies on the stage, or within a margin around it. */
  shows({ x, y, z }: Vector3, sideways = 0, upAndDown = sideways): boolean {
    return (
      Math.abs(z) <= 1 &&
      x >= -sideways &&
      x <= this.width + sideways &&
      y >= -upAndDown &&
      y <= this.height + upAndDown
    )
  }

  /** How far in front of the camera a point lies. */
  viewDepth({ x, y, z }: Vector3): number {
    const view = this.lens.matrixWorldInverse.elements
    return -(view[2]! * x + view[6]! * y + view[10]! * z + view[14]!)
  }

  moveTo(position: Vector3, target: Vector3, animate = true): void {
    const from = { position: this.position.clone(), target: this.target.clone() }
    this.#transition = { began: performance.now(), from, to: { position, target } }
    if (!animate || this.reducedMotion.matches) this.finishTransition()
    this.#changed()
  }

  finishTransition(): void {
    if (!this.#transition) return
    const { position, target } = this.#transition.to
    this.target.copy(target)
    this.#settleAt(position.clone().sub(target))
  }

  zoom(factor: number): void {
    const offset = this.#offset()
    this.#settleAt(offset.setLength(MathUtils.clamp(offset.length() / factor, NEAREST, FARTHEST)))
  }

  orbit(dx: number, dy: number): void {
    const angles = new Spherical().setFromVector3(this.#offset())
    angles.theta += dx
    angles.phi = MathUtils.clamp(angles.phi + dy, POLE_GAP, Math.PI - POLE_GAP)
    this.#settleAt(new Vector3().setFromSpherical(angles))
  }

  /** Brings the camera to where it is in this frame. It turns around the globe, and never cuts through it. */
  advance(): void {
    if (this.#transition) {
      const { began, from, to } = this.#transition
      const ease = MathUtils.smoothstep(performance.now() - began, 0, MOVE_MS)
      const [start, end] = [from.position.clone().sub(from.target), to.position.clone().sub(to.target)]
      const distance = MathUtils.lerp(start.length(), end.length(), ease)
      const turn = new Quaternion().setFromUnitVectors(start.normalize(), end.normalize())
      const direction = start.applyQuaternion(new Quaternion().slerp(turn, ease))
      this.target.lerpVectors(from.target, to.target, ease)
      this.position.copy(this.target).addScaledVector(direction, distance)
      this.lens.lookAt(this.target)
      if (ease === 1) this.finishTransition()
    }
    this.lens.updateMatrixWorld()
  }

  #offset(): Vector3 {
    return this.position.clone().sub(this.target)
  }

  /** Ends a move; from here on the gestures count. */
  #settleAt(offset: Vector3): void {
    this.#transition = null
    this.position.addVectors(this.target, offset)
    this.#controls.update()
    this.#changed()
  }
}
