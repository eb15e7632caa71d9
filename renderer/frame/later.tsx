import { type ComponentType, useEffect, useState } from 'react'
import { useAppStore } from '../store/use-app-store.tsx'
import { EmptyState } from '../ui/states/empty-state.tsx'

interface Part<Props> {
  load(): Promise<ComponentType<Props>>
  loaded?: ComponentType<Props>
}

const MISSING = 'Its file is gone. Tallowmere may have been updated while it ran: quit it, and start it again.'

/**
 * A part of the window that its first frame does without: it is loaded once it has its place. A dialog always has one,
 * so it is there before anybody opens it; a screen comes with the first visit.
 */
export function later<Props extends object>(load: Part<Props>['load']): ComponentType<Props> {
  const part: Part<Props> = { load }
  return props => <Later part={part} props={props} />
}

/** The same for a main screen, which says so in its place when it can't be loaded. */
export function laterScreen(load: Part<object>['load']): ComponentType {
  return later(() => load().catch(() => MissingScreen))
}

const MissingScreen = () => <EmptyState title="This screen couldn't be loaded">{MISSING}</EmptyState>

/** React's own `lazy` keeps the place empty for 300 ms, however soon the part is there. */
function Later<Props extends object>({ part, props }: { part: Part<Props>; props: Props }) {
  const [Loaded, setLoaded] = useState(() => part.loaded)
  const setNotice = useAppStore(state => state.setNotice)
  useEffect(() => {
    // Another place may have loaded the part since this was drawn.
    if (part.loaded) return setLoaded(() => part.loaded)
    part.load().then(
      loaded => {
        part.loaded = loaded
        setLoaded(() => loaded)
      },
      () => setNotice(`A part of the window couldn't be loaded. ${MISSING}`),
    )
  }, [part, setNotice])
  return Loaded && <Loaded {...props} />
}
