import { AdditiveBlending, type BufferGeometry, Group, type Material, NormalBlending, type Object3D } from 'three'
import type { CosmosPicture } from '../scene/cosmos-scene.ts'

/** Nothing on the globe hides anything: the far side shows through, fainter. */
export const SEE_THROUGH = { transparent: true, depthTest: false, depthWrite: false }

export const blendingOf = ({ theme }: CosmosPicture) => (theme.light ? NormalBlending : AdditiveBlending)

type Drawn = Object3D & { geometry: BufferGeometry; material: Material }

/** One kind of thing in the WebGL scene, drawn in the order in which its parts were added. */
export abstract class Layer {
  readonly group = new Group()

  abstract show(picture: CosmosPicture): void

  dispose(): void {
    for (const { geometry, material } of this.group.children as Drawn[]) {
      geometry.dispose()
      material.dispose()
    }
  }

  protected add<Part extends Drawn>(part: Part): Part {
    // A batch has no bounds of its own to go by.
    part.frustumCulled = false
    this.group.add(part)
    return part
  }
}

/** Room for this many and some more, so that a buffer is seldom made anew. */
export const roomFor = (count: number) => 2 ** Math.ceil(Math.log2(Math.max(64, count)))
