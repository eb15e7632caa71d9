// The buttons that name files and regions. Of thousands of files few are ever named, so each is made when first wanted.
import { counted } from '../../../ui/counted.ts'
import { categoryName, contextLabel, isSkill, memoryLabel } from '../../graph/memory-names.ts'
import type { CosmosRegion, PlacedMemoryNode } from '../layout/cosmos-layout.ts'
import type { CosmosTheme } from '../scene/cosmos-theme.ts'
import { type CosmosView, colouringRegion } from '../scene/cosmos-view.ts'
import { Label } from './label.ts'

export type Named = PlacedMemoryNode | CosmosRegion

/**
 * Only files carry an `id` of their own; a region has a `name` instead, so the key alone tells
 * them apart.
 */
export const isFile = (named: Named): named is PlacedMemoryNode => 'id' in named

/**
 * What the buttons report. For the hover and focus calls, null means that the pointer or the
 * keyboard has left.
 */
export interface LabelActions {
  select(path: string): void
  hoverFile(path: string | null): void
  focusFile(path: string | null): void
  category(name: string): void
  hoverCategory(name: string | null): void
}

export class NameLabels {
  /**
   * Keyed by the object itself, not by id or name. The same file placed by another run of the
   * layout is a new key and would get a second button.
   */
  readonly #made = new Map<Named, Label>()
  readonly #layer: HTMLElement
  readonly #actions: LabelActions

  constructor(layer: HTMLElement, actions: LabelActions) {
    this.#layer = layer
    this.#actions = actions
  }

  get all(): Iterable<Label> {
    return this.#made.values()
  }

  /**
   * Dresses a label only when it makes it. One that exists comes back as it was, so a changed view
   * or theme shows only after `restyle`.
   */
  labelOf(named: Named, view: CosmosView, theme: CosmosTheme): Label {
    let label = this.#made.get(named)
    if (!label) {
      label = isFile(named) ? this.#fileLabel(named) : this.#heading(named)
      this.#made.set(named, label)
      dress(label, named, view, theme)
    }
    return label
  }

  restyle(view: CosmosView, theme: CosmosTheme): void {
    for (const [named, label] of this.#made) dress(label, named, view, theme)
  }

  dispose(): void {
    for (const label of this.all) label.remove()
    this.#made.clear()
  }

  #fileLabel(node: PlacedMemoryNode): Label {
    // Taken off the object and called bare, so the actions given to the constructor can't rely on
    // `this`.
    const { select, hoverFile, focusFile } = this.#actions
    const label = new Label(this.#layer, 'memory-cosmos-file')
    const { button } = label
    label.setText(memoryLabel(node, 210, 13))
    button.title = [node.title ?? node.label, node.id, contextLabel(node)].join('\n')
    button.ariaLabel = `${node.id}: ${contextLabel(node)}`
    button.dataset.node = node.id
    button.classList.toggle('is-core', node.kind === 'core')
    button.classList.toggle('is-skill', isSkill(node))
    button.onclick = () => select(node.id)
    button.onpointerenter = () => hoverFile(node.id)
    button.onpointerleave = () => hoverFile(null)
    button.onfocus = () => focusFile(node.id)
    button.onblur = () => focusFile(null)
    return label
  }

  #heading({ name, members: { length } }: CosmosRegion): Label {
    const { category, hoverCategory } = this.#actions
    const label = new Label(this.#layer, 'memory-cosmos-region')
    const { button } = label
    // Appended to the button directly, because `setText` writes `textContent` and would wipe out
    // the `small` element.
    const count = document.createElement('small')
    count.textContent = `${counted(length, 'memory', 'memories')} · explore region`
    button.append(categoryName(name), ' ', count)
    button.onclick = () => category(name)
    // Pointer and keyboard share one report here, whereas files keep hovering and focus apart.
    button.onpointerenter = button.onfocus = () => hoverCategory(name)
    button.onpointerleave = button.onblur = () => hoverCategory(null)
    return label
  }
}

/**
 * Sets all that depends on the view or the theme; what stays the same for a label's lifetime is
 * set where it's made. Each class is toggled both ways, so it can run again on the same label.
 */
function dress(label: Label, named: Named, view: CosmosView, theme: CosmosTheme): void {
  const { classList } = label.button
  const region = isFile(named) ? named.group : named.name
  label.setColor(theme.colorOf(region))
  classList.toggle('is-member', region === colouringRegion(view))
  // Headings end here: the rest compares file ids.
  if (!isFile(named)) return
  classList.toggle('is-selected', named.id === view.selected)
  classList.toggle('is-neighbor', view.neighbours.has(named.id))
  classList.toggle('is-changed', view.highlighted.has(named.id))
  label.button.ariaPressed = String(named.id === view.selected)
}
