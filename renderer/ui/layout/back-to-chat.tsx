import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { Button } from '../button.tsx'
import { ChevronLeftIcon } from '../icons.tsx'

/** The way back from a screen. One with unsaved work decides in `onNavigate` whether the way is taken. */
export function BackToChat({ onNavigate }: { onNavigate?: (navigate: () => void) => void }) {
  const store = useStoreApi()
  const title = useAppStore(state => state.conversations.find(({ id }) => id === state.activeId)?.title)
  const label = `Back to ${title || 'chat'}`
  const navigate = () => store.setState({ view: 'chat' })
  return (
    <Button
      look="plain"
      small
      title={label}
      className="max-w-[min(240px,100%)]"
      onClick={() => (onNavigate ? onNavigate(navigate) : navigate())}
    >
      <ChevronLeftIcon className="-mx-1 shrink-0" />
      <span className="truncate">{label}</span>
    </Button>
  )
}
