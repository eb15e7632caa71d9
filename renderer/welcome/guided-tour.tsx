// Shows a new person around: one place of the window after the other, with a word about each.
import { type RefObject, useEffect, useLayoutEffect, useReducer, useRef, useState } from 'react'
import { useAppStore, useStoreApi } from '../store/use-app-store.tsx'
import { TourCard } from './tour-card.tsx'
import { cardPlace, spotlight } from './tour-card-place.ts'
import { TourSpotlight } from './tour-spotlight.tsx'
import { bringIntoView, rectOf, TOUR_STOPS, tourStops } from './tour-stops.tsx'

const START_DELAY_MS = 600
const MEASURE_MS = 500

/** Runs once after the welcome, and again whenever the person asks for it. */
export function GuidedTour() {
  const wanted = useAppStore(({ settings, newAgentOpen, settingsOpen }) =>
    Boolean(settings?.welcomed && !settings.toured && !newAgentOpen && !settingsOpen),
  )
  const [active, setActive] = useState(false)
  /** Whether the tour itself went from the companion's home to a chat; a dialog in between doesn't change that. */
  const leftPresence = useRef(false)
  useEffect(() => {
    if (!wanted) return
    const timer = setTimeout(() => setActive(true), START_DELAY_MS)
    return () => {
      clearTimeout(timer)
      setActive(false)
    }
  }, [wanted])
  return active && wanted && <Tour leftPresence={leftPresence} onEnd={() => setActive(false)} />
}

function Tour({ leftPresence, onEnd }: { leftPresence: RefObject<boolean>; onEnd: () => void }) {
  const store = useStoreApi()
  const agentId = useAppStore(state => state.agentId)
  const view = useAppStore(state => state.view)
  const [index, setIndex] = useState(0)
  const [, redraw] = useReducer((count: number) => count + 1, 0)

  // What is on screen can only be known by looking, so each drawing looks again.
  const canOpenChat = agentId !== null && (view === 'presence' || leftPresence.current)
  const stops = tourStops(TOUR_STOPS, target => rectOf(target) !== null, canOpenChat)
  const place = Math.min(index, stops.length - 1)
  const stop = stops[place]
  const target = stop?.target
  const rect = target ? rectOf(target) : null

  // biome-ignore lint/correctness/useExhaustiveDependencies: another view has other things to show
  useLayoutEffect(() => {
    if (target) bringIntoView(target)
    redraw()
  }, [target, view])

  useEffect(() => {
    const timer = setInterval(redraw, MEASURE_MS)
    window.addEventListener('resize', redraw)
    return () => {
      clearInterval(timer)
      window.removeEventListener('resize', redraw)
    }
  }, [])

  useEffect(() => {
    if (target !== 'composer' || rectOf('composer')) return
    const { agentId, view, conversations, openChat } = store.getState()
    if (!agentId || view !== 'presence') return
    leftPresence.current = true
    openChat(conversations.find(({ main }) => main)?.id ?? null)
  })

  function finish() {
    const { openPresence, saveSettings } = store.getState()
    onEnd()
    if (leftPresence.current) {
      leftPresence.current = false
      openPresence()
    }
    // Unsaved, it comes again another time.
    saveSettings({ toured: true }).catch(() => {})
  }
  const next = () => (place < stops.length - 1 ? setIndex(place + 1) : finish())
  const back = () => setIndex(Math.max(0, place - 1))

  useEffect(() => {
    const steps: Record<string, () => void> = { ArrowRight: next, Enter: next, ArrowLeft: back, Escape: finish }
    function onKeyDown(event: KeyboardEvent) {
      const step = steps[event.key]
      // With the keyboard on a button, Enter does what that says.
      const presses = event.key === 'Enter' && event.target instanceof HTMLButtonElement
      if (!step || (presses && !event.repeat)) return
      event.preventDefault()
      event.stopPropagation()
      if (!event.repeat) step()
    }
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  })

  if (!stop || !rect) return null
  const size = { width: window.innerWidth, height: window.innerHeight }
  const hole = spotlight(rect, size)
  return (
    <TourCard
      stop={stop}
      place={place}
      count={stops.length}
      at={cardPlace(hole, size)}
      behind={<TourSpotlight hole={hole} />}
      onNext={next}
      onBack={back}
      onSkip={finish}
    />
  )
}
