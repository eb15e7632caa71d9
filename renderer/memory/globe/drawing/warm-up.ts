// Getting a WebGL context and compiling its shaders can take as long as reading a large memory, so it's done meanwhile.
import { Color, PerspectiveCamera, Vector3 } from 'three'
import { buildAtmosphere } from '../scene/atmosphere.ts'
import { marker, sprite } from '../scene/cosmos-scene.ts'
import { cosmosTheme } from '../scene/cosmos-theme.ts'
import { CosmosWebGLRenderer } from './webgl-renderer.ts'

let spare: CosmosWebGLRenderer | null = null

/** Draws a tiny globe that nobody sees. */
export function warmUpWebGL(): void {
  if (spare) return
  spare = CosmosWebGLRenderer.create()
  const surface = new Color(matchMedia('(prefers-color-scheme: dark)').matches ? 'black' : 'white')
  const theme = cosmosTheme({ surface, accent: surface, ink: surface }, [])
  const markers = [sprite('glow', new Vector3(), 1, 1), marker('sphere', new Vector3(), 1, 1)]
  const camera = new PerspectiveCamera()
  camera.position.z = 10
  try {
    spare?.setSize(64, 64)
    spare?.render({ theme, atmosphere: buildAtmosphere(), atmosphereGain: 1, markers, arcs: [], arcOpacity: 0 }, camera)
  } catch {
    // The globe itself will meet the same trouble, and tell of it.
    dropWarmWebGL()
  }
}

/** The one that was warmed up, or else a new one; null where there is no WebGL. */
export function takeWebGL(): CosmosWebGLRenderer | null {
  if (spare?.isLost) dropWarmWebGL()
  const taken = spare ?? CosmosWebGLRenderer.create()
  spare = null
  return taken
}

export function dropWarmWebGL(): void {
  spare?.dispose()
  spare = null
}
