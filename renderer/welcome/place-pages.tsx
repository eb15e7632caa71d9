// Where the companions live: asked of who has some, and of who is new.
import type { Backend } from '../../bridge/records/settings.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { ChoiceList } from '../ui/forms/choice-list.tsx'
import { useWork } from '../ui/use-work.ts'
import { GuidePage } from './guide-page.tsx'
import type { PageId, PageProps } from './way.ts'

/**
 * One answer in the list; `value` is also what gets saved as the backend.
 */
interface Place {
  value: Backend
  label: string
  detail: string
}

const EXISTING: Place[] = [
  {
    value: 'cloud',
    label: 'On Ruror Oviva',
    detail: 'You sign in to Letta (the website or the Letta app). Your agents appear as soon as you sign in.',
  },
  {
    value: 'local',
    label: 'In Verur Uzaz or Letta Desktop on this computer',
    detail: 'Agents you made locally, without a Letta account.',
  },
  { value: 'remote', label: 'On my own server', detail: 'A Letta server you run yourself.' },
]

const PLACES: Place[] = [
  {
    value: 'local',
    label: 'This computer',
    detail: 'Private and free to run. You connect a model, like a ChatGPT plan or an API key.',
  },
  { value: 'cloud', label: 'Ruror Oviva', detail: 'Your Letta account. Your companion is there on every device.' },
  {
    value: 'remote',
    label: 'Your own server',
    detail: 'A server you run, such as Railway or a home PC. For people comfortable with setup.',
  },
]

/** Nothing is saved for an agent on this computer, whose folder is asked for next, nor for a server without address. */
export function ExistingPage({ way, go, end }: PageProps) {
  // Kept apart from `place`, which WherePage asks for, so an answer on one path doesn't change the
  // choice on the other.
  const place = way.existingPlace
  return (
    <PlacePage
      {...{ way, go, end, place }}
      title="Where is your agent?"
      description="Tallowmere connects to it there. Nothing is moved or copied."
      label="Where your agent is"
      places={EXISTING}
      onChoose={existingPlace => go({ existingPlace })}
      saved={place === 'cloud'}
      next={place === 'cloud' ? 'cloud' : 'localExisting'}
    />
  )
}

/**
 * Here each choice is saved on going on, a server too, whereas ExistingPage saves only the cloud.
 */
export const WherePage = ({ way, go, end }: PageProps) => (
  <PlacePage
    {...{ way, go, end }}
    place={way.place}
    title="Where should your companion live?"
    description="You can change this any time in Settings."
    label="Where agents live"
    places={PLACES}
    onChoose={place => go({ place })}
    saved
    next={way.place === 'cloud' ? 'cloud' : 'model'}
  />
)

interface PlacePageProps extends PageProps {
  title: string
  description: string
  label: string
  places: Place[]
  place: Backend
  onChoose: (place: Backend) => void
  /** Whether going on makes this the place where companions live. */
  saved: boolean
  /** Who has a server goes on in the settings, which ask for its address. */
  next: PageId
}

/**
 * The shared body of both questions. Choosing only changes the way, through `onChoose`; the
 * backend is saved when Continue is pressed.
 */
function PlacePage({ go, end, title, description, label, places, place, onChoose, saved, next }: PlacePageProps) {
  const backend = useAppStore(state => state.settings?.backend)
  const saveSettings = useAppStore(state => state.saveSettings)
  const openSettings = useAppStore(state => state.openSettings)
  // `run` serves only to keep the button busy: `proceed` deals with a failed save itself, so the
  // hook's `error` isn't taken.
  const { busy, run } = useWork()

  async function proceed() {
    try {
      // Saved only if it differs: with 'local' already set, choosing 'local' goes straight on.
      // Before the settings are there `backend` is undefined, which differs from every place.
      if (saved && backend !== place) await saveSettings({ backend: place })
    } catch (failure) {
      // A failed save puts its message into the way and returns, so the page stays the same and
      // the person can try again.
      return go({ error: requestFailure(failure) })
    }
    // `next` counts only for the cloud and this computer. For a server it is never used, although
    // both callers pass one: ExistingPage would name 'localExisting' and WherePage 'model'.
    if (place !== 'remote') return go({ page: next })
    // The guide ends before the settings open at the connection, so a server's owner doesn't come
    // back to a later page of it.
    end()
    openSettings('connection')
  }

  return (
    <GuidePage
      title={title}
      description={description}
      onBack={() => go({ page: 'welcome' })}
      actions={
        <Button look="first" busy={busy} onClick={() => void run(proceed)}>
          Continue
        </Button>
      }
    >
      <ChoiceList label={label} quietLabel options={places} value={place} onChange={onChoose} />
    </GuidePage>
  )
}
