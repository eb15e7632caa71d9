/** At most one of the two is set. The empty text is a category. */
export interface MemoryNavigationState {
  selected: string | null
  category: string | null
}

type Action =
  { type: 'select'; path: string | null } | { type: 'category'; category: string | null } | { type: 'reset' }

export const ALL_MEMORIES: MemoryNavigationState = { selected: null, category: null }

export function memoryNavigation(state: MemoryNavigationState, action: Action): MemoryNavigationState {
  if (action.type === 'reset') return ALL_MEMORIES
  if (action.type === 'select') return { selected: action.path, category: action.path === null ? state.category : null }
  return { category: action.category, selected: action.category === null ? state.selected : null }
}
