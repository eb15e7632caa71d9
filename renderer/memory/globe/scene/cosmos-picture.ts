// Decides for one frame what is in sight, how large and how bright. Budgets of light keep a crowd from burning out to white.
import { MathUtils } from 'three'
import type { CosmosCamera } from '../cosmos-camera.ts'
import { boundedVisualScale, focusedMemoryVisible, glowEnergyGain, surfaceFacing } from '../layout/visibility.ts'
import { SHELL_RADIUS } from './atmosphere.ts'
import type { CosmosPicture, CosmosScene, FileVisual, Marker } from './cosmos-scene.ts'
import type { CosmosView } from './cosmos-view.ts'

/** For each region. */
const GLOW_BUDGET = 16
const CLOUD_BUDGET = 4
/** For the whole globe. */
const ARC_BUDGET = 24
/** How many pixels outside the stage a light still shines into it. */
const GLOW_REACH = 32
const CLOUD_REACH = 160

interface Folding {
  /** The files that a cluster stands for. */
  aggregated: ReadonlySet<string>
  lights: Marker[]
}

export function composePicture(
  scene: CosmosScene,
  view: CosmosView,
  camera: CosmosCamera,
  folding: Folding,
): CosmosPicture {
  const { theme, atmosphere } = scene
  const { selected, neighbours, highlighted, category } = view
  const { focalPixels } = camera
  const markers: Marker[] = []
  function show(marker: Marker, gain: number) {
    const { baseScale, position, radius, maxPixels } = marker
    marker.scale = boundedVisualScale(baseScale, camera.viewDepth(position), focalPixels, radius, maxPixels)
    marker.opacity = marker.baseOpacity * gain
    markers.push(marker)
  }

  const isSingle = ({ node }: FileVisual) =>
    focusedMemoryVisible(node.id, selected, neighbours) && !folding.aggregated.has(node.id)
  const glows = ({ projected }: FileVisual) => camera.shows(projected, GLOW_REACH)
  const clouds = ({ cloud, projected }: FileVisual) => cloud !== null && camera.shows(projected, CLOUD_REACH)

  for (const [region, files] of Map.groupBy(scene.visuals.filter(isSingle), ({ node }) => node.group)) {
    const glowGain = glowEnergyGain(files.filter(glows).length, GLOW_BUDGET)
    const cloudGain = glowEnergyGain(files.filter(clouds).length, CLOUD_BUDGET)
    for (const file of files) {
      const { id, position } = file.node
      const shinesThrough = region === category || neighbours.has(id) || highlighted.has(id)
      const depth = shinesThrough
        ? 1
        : 0.1 + 0.9 * MathUtils.smoothstep(surfaceFacing(position, camera.position), -0.1, 0.65)
      if (clouds(file)) show(file.cloud!, depth * cloudGain)
      if (glows(file)) show(file.glow, depth * (id === selected ? 1 : glowGain))
      show(file.body, depth)
      // Hundreds of bodies at their full size would run together into one blot.
      if (selected === null)
        file.body.scale = Math.min(file.body.scale, (file.body.baseScale * file.room) / file.body.radius)
      if (id === selected || highlighted.has(id)) show(file.ring, 1)
    }
  }
  for (const light of folding.lights) show(light, 1)

  // From nearby the atmosphere would hide the files.
  const distanceGain = MathUtils.clamp((camera.position.length() - SHELL_RADIUS) / 3.5, 0.16, 1)
  if (selected !== null) {
    const arcs = scene.edges.filter(({ gradient }) => gradient)
    return { theme, atmosphere, atmosphereGain: distanceGain * 0.85, markers, arcs, arcOpacity: 0.95 }
  }
  const isInSight = (end: FileVisual) => camera.shows(end.projected) && isSingle(end)
  const arcs = scene.edges.filter(({ source, target }) => isInSight(source) && isInSight(target))
  const arcOpacity = (theme.light ? 0.24 : 0.23) * glowEnergyGain(arcs.length, ARC_BUDGET)
  return { theme, atmosphere, atmosphereGain: distanceGain, markers, arcs, arcOpacity }
}
