// One graph as a globe. It draws only when something has changed: with WebGL where there is some, else on a plain canvas.
import { MathUtils, Vector3 } from 'three'
import type { MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { CosmosCamera } from './cosmos-camera.ts'
import { followPointer } from './cosmos-pointer.ts'
import { CosmosSoftwareRenderer } from './drawing/software-renderer.ts'
import { takeWebGL } from './drawing/warm-up.ts'
import type { CosmosWebGLRenderer } from './drawing/webgl-renderer.ts'
import { CosmosClusters } from './labels/clusters.ts'
import { LabelPlacement } from './labels/label-placement.ts'
import { NameLabels } from './labels/name-labels.ts'
import { focusDistance, memorySelectionCamera } from './layout/camera-places.ts'
import { type CosmosLayout, cosmosLayout } from './layout/cosmos-layout.ts'
import { directMemoryNeighborhood, focusedMemoryVisible, surfaceVisible } from './layout/visibility.ts'
import { composePicture } from './scene/cosmos-picture.ts'
import { buildScene, type CosmosScene } from './scene/cosmos-scene.ts'
import { readTheme } from './scene/cosmos-theme.ts'
import { type CosmosViewState, colourScene, NOTHING_CHOSEN, protectedFiles } from './scene/cosmos-view.ts'
import { watchStage } from './watch-stage.ts'

/**
 * From the origin, for a stage at least as wide as it is high. focus divides it by the aspect,
 * held between 0.25 and 1, so a narrow stage still shows the whole globe: an aspect of 0.5 gives
 * 17.4, and 34.8 is the farthest.
 */
const WHOLE_GLOBE_DISTANCE = 8.7
/**
 * A screen with ratio 2 is drawn at 1.5, which is 2.25 canvas pixels for a CSS pixel instead of 4.
 */
const MOST_PIXEL_RATIO = 1.5
/** How near a click must come, in pixels. */
const FILE_REACH = 15
/**
 * A cluster exactly this far away still counts, whereas a file must be nearer than its reach.
 */
const CLUSTER_REACH = 16
/** Time for the pointer to get from a file to its name. */
const HOVER_LINGERS_MS = 160

export type CosmosBackend = 'webgl' | 'software' | 'unavailable'

export interface CosmosChoices {
  select(path: string): void
  category(name: string): void
  hoverCategory(name: string | null): void
  browseCategory(name: string): void
}

interface CosmosCallbacks extends CosmosChoices {
  backend(name: CosmosBackend): void
  /** Once, after the first frame. */
  ready(): void
}

/**
 * Input is written to #view, the theme, the camera or the clusters first. Then #request asks for a
 * frame, and #draw works out density, labels and picture from those fields. Calls that come before
 * that frame share it, so a burst of changes costs one drawing.
 */
export class MemoryCosmosRenderer {
  readonly #stage: HTMLElement
  readonly #graph: MemoryWebGraph
  readonly #callbacks: CosmosCallbacks
  readonly #layout: CosmosLayout
  readonly #scene: CosmosScene
  readonly #camera: CosmosCamera
  readonly #names: NameLabels
  readonly #clusters: CosmosClusters
  readonly #labels: LabelPlacement
  /** Aborted when it's disposed. */
  readonly #life = new AbortController()
  /** What draws now, and the end of listening to its canvas. */
  #drawing: { renderer: CosmosWebGLRenderer | CosmosSoftwareRenderer; listening: AbortController } | null = null
  /**
   * A copy, because hoveredFile and focusedFile are later written in place and the shared constant
   * must stay as it is.
   */
  #view = { ...NOTHING_CHOSEN }
  #frame: number | null = null
  #hoverEnd: number | null = null
  #visible = true
  #isAimed = false
  #isReady = false

  /**
   * The layout comes first, since the theme is read for its regions and the scene is built from
   * both. The gesture callback looks up #view and #clusters when it's called, so it may be made
   * before the clusters are.
   */
  constructor(stage: HTMLElement, layer: HTMLElement, graph: MemoryWebGraph, callbacks: CosmosCallbacks) {
    this.#stage = stage
    this.#graph = graph
    this.#callbacks = callbacks
    this.#layout = cosmosLayout(graph)
    this.#scene = buildScene(this.#layout, graph.edges, this.#readTheme())
    const { regions } = this.#layout
    const request = this.#request
    const camera = new CosmosCamera({ change: request, gesture: () => this.#gestureBegan() })
    const clusters = new CosmosClusters(regions, layer, camera, {
      keepKeyboard: () => stage.focus({ preventScroll: true }),
      browseCategory: callbacks.browseCategory,
    })
    // The spread copies own properties alone, so the callbacks must be a plain object that holds
    // its functions itself, not an instance with methods on its class.
    const names = new NameLabels(layer, {
      ...callbacks,
      hoverFile: id => this.#setHoveredFile(id),
      focusFile: id => {
        this.#view.focusedFile = id
        request()
      },
    })
    this.#camera = camera
    this.#clusters = clusters
    this.#names = names
    this.#labels = new LabelPlacement({ stage, camera, regions, names, clusters, request })

    // From here on there is something to give back.
    try {
      this.#drawWith(takeWebGL() ?? new CosmosSoftwareRenderer())
      this.#watch()
      // Passing the view to itself changes no choice, but it colours the scene and styles the
      // names. The frame asked for by #drawWith can't run until the constructor has returned, so
      // it finds them done.
      this.update(this.#view)
    } catch (failure) {
      this.dispose()
      throw failure
    }
  }

  /**
   * The hovered and the focused file outlive a change of highlight or hovered category, but not
   * one of selection or category, which may take those files out of sight.
   */
  update({ selected, highlighted, category, hoveredCategory }: CosmosViewState): void {
    this.#labels.forgetSizes()
    if (selected !== this.#view.selected || category !== this.#view.category) {
      this.#labels.forgetBoxes()
      this.#view.hoveredFile = null
      this.#view.focusedFile = null
    }
    const neighbours = directMemoryNeighborhood(this.#graph.edges, selected)
    this.#view = { ...this.#view, selected, highlighted, category, hoveredCategory, neighbours }
    colourScene(this.#scene, this.#view)
    this.#names.restyle(this.#view, this.#scene.theme)
    this.#request()
  }

  /** Aims at a region; for null or an unknown name, at the whole globe. */
  focus(category: string | null, animate = true): void {
    // A density forced for an earlier view mustn't carry over into the new one. revealSelection,
    // zoom, orbit and a gesture clear it too.
    this.#clusters.forcedDensity.clear()
    const { aspect } = this.#camera.lens
    const region = this.#layout.regions.find(({ name }) => name === category)
    if (region) {
      const { center, radius } = region
      // The camera goes out along the line from the origin through the region's centre and looks
      // back at that centre: with a centre at (0, 0, 2) and a focus distance of 3 it ends at (0,
      // 0, 5). The clone protects the layout's vector, as setLength and add work in place.
      this.#camera.moveTo(
        center
          .clone()
          .setLength(focusDistance(radius + 0.25, aspect))
          .add(center),
        center,
        animate,
      )
    } else {
      const distance = WHOLE_GLOBE_DISTANCE / MathUtils.clamp(aspect, 0.25, 1)
      this.#camera.moveTo(new Vector3(0, 0, distance), new Vector3(), animate)
    }
  }

  /** Turns the globe so that a file and its links are seen well. */
  revealSelection(id: string, animate = true): void {
    const { nodes } = this.#layout
    const file = nodes.find(node => node.id === id)
    // An unknown id leaves both the camera and the forced density as they were.
    if (!file) return
    this.#clusters.forcedDensity.clear()
    const linked = directMemoryNeighborhood(this.#graph.edges, id)
    const neighbours = nodes.filter(node => node !== file && linked.has(node.id)).map(({ position }) => position)
    const { aspect, fov } = this.#camera.lens
    this.#camera.moveTo(memorySelectionCamera(file.position, neighbours, aspect, fov), new Vector3(), animate)
  }

  /** Aims at what is chosen. */
  fit(animate = true): void {
    // A selected file wins over a category. With neither, focus gets null and shows the whole
    // globe.
    const { selected, category } = this.#view
    if (selected !== null) this.revealSelection(selected, animate)
    else this.focus(category, animate)
  }

  zoom(factor: number): void {
    this.#clusters.forcedDensity.clear()
    this.#camera.zoom(factor)
  }

  orbit(dx: number, dy: number): void {
    this.#clusters.forcedDensity.clear()
    this.#camera.orbit(dx, dy)
  }

  dispose(): void {
    // A failed drawing disposes of the renderer by itself, so the owner's own call may be the
    // second one.
    if (this.#life.signal.aborted) return
    // This comes first because it turns #canDraw false: nothing called during the teardown can ask
    // for another frame.
    this.#life.abort()
    this.#pause()
    this.#stopDrawing()
    this.#names.dispose()
    this.#clusters.dispose()
    this.#labels.forgetBoxes()
    this.#keepHover()
  }

  #watch(): void {
    const { signal } = this.#life
    const followVisibility = () => (this.#canDraw ? this.#request() : this.#pause())
    const listeners = {
      resized: (width: number, height: number) => this.#resize(width, height),
      inView: (visible: boolean) => {
        // Set before followVisibility, which reads it through #canDraw.
        this.#visible = visible
        followVisibility()
      },
      shownOrHidden: followVisibility,
      themeChanged: () => this.#updateTheme(),
      typeChanged: () => {
        this.#labels.forgetSizes()
        this.#labels.forgetBoxes()
        this.#request()
      },
    }
    watchStage(this.#stage, listeners, signal)
    const { reducedMotion } = this.#camera
    // Turning reduced motion on ends a movement that is under way; turning it off does nothing
    // here.
    reducedMotion.addEventListener('change', () => reducedMotion.matches && this.#camera.finishTransition(), { signal })
  }

  #readTheme() {
    return readTheme(
      this.#stage,
      this.#layout.regions.map(({ name }) => name),
    )
  }

  #updateTheme(): void {
    // The new theme must be in the scene before update, which recolours from it. The choices stay
    // the same, so a hovered file stays hovered.
    this.#scene.theme = this.#readTheme()
    this.update(this.#view)
  }

  #resize(width: number, height: number): void {
    this.#labels.forgetSizes()
    this.#camera.resize(width, height)
    this.#drawing?.renderer.setSize(width, height)
    // Where the camera belongs depends on the stage's shape, which is known only now.
    if (!this.#isAimed) this.fit(false)
    // Later changes of size leave the camera where the user has turned it.
    this.#isAimed = true
    // A canvas is blank after a change of size: waiting for the next frame would flicker.
    this.#pause()
    // #draw forgets a waiting frame without cancelling it. Because of the pause before it, a frame
    // that fit has just asked for doesn't paint the same picture twice.
    this.#draw()
  }

  #drawWith(renderer: CosmosWebGLRenderer | CosmosSoftwareRenderer): void {
    this.#stopDrawing()
    // Apart from #life, since a canvas can be replaced while the globe lives on.
    const listening = new AbortController()
    const { signal } = listening
    const canvas = renderer.domElement
    this.#drawing = { renderer, listening }
    renderer.setPixelRatio(Math.min(devicePixelRatio || 1, MOST_PIXEL_RATIO))
    // The camera already knows the stage's size when a renderer takes over after a lost context,
    // so the new canvas needn't wait for a resize.
    renderer.setSize(this.#camera.width, this.#camera.height)
    canvas.ariaHidden = 'true'
    this.#stage.prepend(canvas)
    this.#camera.attach(canvas)

    const pointer = {
      click: (x: number, y: number) => this.#click(x, y),
      hover: (x: number, y: number) => this.#setHoveredFile(this.#pickNode(x, y)),
      leave: () => this.#setHoveredFile(null),
    }
    followPointer(canvas, pointer, signal)
    // #drawWith stops the old renderer, and with it this very listener, before the software canvas
    // goes in. The camera, view and scene are kept, so the globe goes on from where it was.
    const contextLost = (event: Event) => {
      event.preventDefault()
      this.#drawWith(new CosmosSoftwareRenderer())
    }
    canvas.addEventListener('webglcontextlost', contextLost, { signal })
    this.#callbacks.backend(renderer.backend)
    this.#request()
  }

  #stopDrawing(): void {
    if (!this.#drawing) return
    const { renderer, listening } = this.#drawing
    this.#drawing = null
    // Comes before the renderer's disposal: should that make the canvas report a lost context, no
    // one is listening and no software renderer is started.
    listening.abort()
    this.#camera.detach()
    renderer.dispose()
    renderer.domElement.remove()
  }

  get #canDraw(): boolean {
    return !this.#life.signal.aborted && !document.hidden && this.#visible
  }

  /**
   * At most one frame waits at a time. A request made while nothing can be drawn is dropped, not
   * stored; followVisibility asks again when the stage comes back. An arrow function keeps `this`
   * when it's handed to the camera and the labels.
   */
  readonly #request = (): void => {
    if (this.#canDraw) this.#frame ??= requestAnimationFrame(() => this.#draw())
  }

  #pause(): void {
    if (this.#frame !== null) cancelAnimationFrame(this.#frame)
    this.#frame = null
  }

  #draw(): void {
    this.#frame = null
    const camera = this.#camera
    // A stage without a real size isn't drawn, so ready waits for the first resize to more than 1
    // pixel each way.
    if (!this.#canDraw || camera.width <= 1 || camera.height <= 1) return
    try {
      // The order matters: the camera moves first, then the clusters are settled, because the
      // labels and the picture both work with them.
      camera.advance()
      const guarded = protectedFiles(this.#view)
      this.#clusters.updateDensity(this.#scene, this.#view, guarded)
      this.#labels.updateLabels(this.#scene, this.#view, guarded)
      this.#drawing?.renderer.render(composePicture(this.#scene, this.#view, camera, this.#clusters), camera.lens)
      if (!this.#isReady) this.#callbacks.ready()
      this.#isReady = true
      // Each frame of a movement asks for the next; once the camera rests, the chain ends.
      if (camera.isMoving) this.#request()
    } catch (failure) {
      console.warn('[tallowmere] the memory globe could not be drawn:', failure)
      this.#callbacks.backend('unavailable')
      // Disposal aborts #life, so a picture that fails isn't tried again frame after frame.
      this.dispose()
    }
  }

  #gestureBegan(): void {
    this.#view.hoveredFile = null
    this.#clusters.forcedDensity.clear()
    this.#request()
  }

  /**
   * Files win over clusters: a cluster is looked for when no file lies within reach, and the first
   * one near enough is taken, not the nearest.
   */
  #click(x: number, y: number): void {
    const id = this.#pickNode(x, y)
    if (id !== null) {
      this.#callbacks.select(id)
      return
    }
    const clusters = [...this.#clusters.clusters.values()]
    const cluster = clusters.find(({ anchor }) => Math.hypot(anchor.x - x, anchor.y - y) <= CLUSTER_REACH)
    if (cluster) this.#clusters.approachAggregate(cluster.branch)
  }

  /**
   * Each hit narrows the reach for the files after it: with files 6 and 4 pixels away the second
   * wins, and of two equally near the first stays. Hidden, clustered and far-side files are passed
   * over, so a click can't choose what isn't drawn.
   */
  #pickNode(x: number, y: number): string | null {
    const { selected, neighbours } = this.#view
    const guarded = protectedFiles(this.#view)
    let nearest = { id: null as string | null, distance: FILE_REACH }
    for (const { node, projected } of this.#scene.visuals) {
      const { id, position } = node
      const distance = Math.hypot(projected.x - x, projected.y - y)
      // A depth beyond 1 either way lies outside the camera's near and far planes, though its x
      // and y may still fall under the pointer.
      if (distance >= nearest.distance || Math.abs(projected.z) > 1) continue
      const isDrawn = focusedMemoryVisible(id, selected, neighbours) && !this.#clusters.aggregated.has(id)
      if (isDrawn && surfaceVisible(position, this.#camera.position, guarded.has(id))) nearest = { id, distance }
    }
    return nearest.id
  }

  /**
   * A file is hovered at once, but leaving it waits. Further leave events don't restart the wait:
   * after leaving at 0 ms and again at 100 ms, the hover still ends at about 160 ms. Reaching any
   * file before then cancels it.
   */
  #setHoveredFile(id: string | null): void {
    const hover = () => {
      // Also resets the number of a timer that has just fired; otherwise the next leave would take
      // it for one still running.
      this.#keepHover()
      if (id !== this.#view.hoveredFile) this.#request()
      this.#view.hoveredFile = id
    }
    if (id !== null) hover()
    else if (this.#view.hoveredFile !== null) this.#hoverEnd ??= window.setTimeout(hover, HOVER_LINGERS_MS)
  }

  #keepHover(): void {
    if (this.#hoverEnd !== null) clearTimeout(this.#hoverEnd)
    this.#hoverEnd = null
  }
}
