import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'

const saves = new OneAtATime()

/** Makes a companion a favourite, or no longer. */
export function StarButton({ agentId, name }: { agentId: string; name: string }) {
  const store = useStoreApi()
  const starred = useAppStore(({ settings }) => settings?.favouriteAgents.includes(agentId) ?? false)

  function toggle() {
    // The next star goes into the list that has this one.
    void saves.run(async () => {
      const { settings, saveSettings } = store.getState()
      const others = (settings?.favouriteAgents ?? []).filter(id => id !== agentId)
      // A failure leaves the favourites as they were, which the star shows.
      await saveSettings({ favouriteAgents: starred ? others : [...others, agentId] }).catch(() => {})
    })
  }

  return (
    <button
      type="button"
      aria-label={`${starred ? 'Unstar' : 'Star'} ${name}`}
      title={starred ? 'Remove from favourites' : 'Add to favourites'}
      onClick={toggle}
      className={`grid size-8 shrink-0 place-items-center rounded-control -outline-offset-2 ${starred ? 'text-warn' : 'text-quiet opacity-0 hover:text-ink focus-visible:opacity-100 group-focus-within:opacity-100 group-hover:opacity-100'}`}
    >
      {starred ? '★' : '☆'}
    </button>
  )
}
