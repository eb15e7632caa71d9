/*
 * Shows the helpers of one chat in a side panel, those at work apart from the earlier ones.
 * useHelpers loads the list over the bridge and replaces it whenever a change for this chat is
 * pushed; HelpersPanel splits it into groups and hands each helper to a HelperRow. Loading,
 * emptiness and failure are shown by Nothing, whose "Try again" starts a new load. StopHelpers
 * goes to the bridge by itself and reports a failure as a notice.
 */
import { useEffect, useState } from 'react'
import { isHelperAtWork } from '../../../bridge/chat/helper-status.ts'
import type { ChatHelper } from '../../../bridge/records/chat.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { CloseIcon } from '../../ui/icons.tsx'
import { useInnerPart } from '../../ui/keyboard/use-inner-part.ts'
import { EmptyPane } from '../../ui/states/empty-state.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { HelperRow } from './helper-row.tsx'

interface HelpersPanelProps {
  /** Null for a new chat. */
  conversationId: string | null
  onClose: () => void
}

/** The helpers that the companion sent off in this chat, and what each did. */
export function HelpersPanel({ conversationId, onClose }: HelpersPanelProps) {
  const { helpers, state, load } = useHelpers(conversationId)
  const onKeyDown = useInnerPart(onClose)
  // Each helper falls into exactly one group and moves to the other when its status changes. A
  // group without members is left out, heading and all.
  const groups = [
    { name: 'Working', members: helpers.filter(isHelperAtWork) },
    { name: 'Previous', members: helpers.filter(helper => !isHelperAtWork(helper)) },
  ]
  return (
    <section
      aria-label="Helpers"
      onKeyDown={onKeyDown}
      // Over the chat where there is no room beside it.
      className="flex w-80 shrink-0 flex-col border-line border-l bg-panel max-[1080px]:fixed max-[1080px]:inset-y-0 max-[1080px]:right-0 max-[1080px]:z-20 max-[1080px]:shadow-lifted"
    >
      <header className="drags-window flex h-[52px] shrink-0 items-center border-line border-b pr-3 pl-4">
        <h2 className="flex-1 font-semibold">Helpers</h2>
        <IconButton ref={takeFromButton} small label="Close helpers" onClick={onClose}>
          <CloseIcon />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto p-2">
        {helpers.length === 0 && <Nothing state={state} onTryAgain={load} />}
        {groups.map(({ name, members }) => {
          if (members.length === 0) return null
          return (
            <div key={name}>
              <div className="flex items-center justify-between px-2 pt-2 pb-1">
                <h3 className="font-medium text-quiet text-sm">{name}</h3>
                {name === 'Working' && conversationId && <StopHelpers conversationId={conversationId} />}
              </div>
              <ul>
                {members.map(helper => (
                  <HelperRow key={helper.id} helper={helper} />
                ))}
              </ul>
            </div>
          )
        })}
      </div>
    </section>
  )
}

/** During a reply the composer's Stop ends them with it. */
function StopHelpers({ conversationId }: { conversationId: string }) {
  const bridge = useBridge()
  // A chat that the store doesn't hold counts as not replying, so the button shows.
  const replying = useAppStore(({ chats }) => chats[conversationId]?.running ?? false)
  const setNotice = useAppStore(state => state.setNotice)
  if (replying) return null
  // The list isn't touched here: a stopped helper moves to "Previous" only when a changed list
  // arrives.
  return (
    <Button small onClick={() => void bridge.stopTurn(conversationId).catch(error => setNotice(requestFailure(error)))}>
      Stop
    </Button>
  )
}

/** The panel is also there from the start, and then leaves the keyboard to the composer. */
function takeFromButton(close: HTMLElement | null) {
  // Takes the focus only if it still rests on the button that opened the panel. The function
  // stands outside the component so that its identity stays the same; React would call an inline
  // ref again at each render. On removal it gets null.
  if (document.activeElement?.hasAttribute('data-opens-helpers')) close?.focus()
}

type LoadState = 'loading' | 'ready' | { error: string }

/**
 * Stands there only while the list is empty, so a failed load isn't mentioned once pushed helpers
 * are shown.
 */
function Nothing({ state, onTryAgain }: { state: LoadState; onTryAgain: () => void }) {
  if (state === 'loading') return <Loading />
  if (state === 'ready')
    return <EmptyPane>No helpers in this chat yet. When your agent sends one off, it shows here.</EmptyPane>
  return (
    <div className="flex flex-col items-start gap-3 p-2">
      <Failure>{`Couldn't load the helpers: ${state.error}`}</Failure>
      <Button small onClick={onTryAgain}>
        Try again
      </Button>
    </div>
  )
}

/** The chat's helpers, kept up with what the main process tells of them. */
function useHelpers(conversationId: string | null) {
  const bridge = useBridge()
  // Has no meaning beyond being different: a new number makes the effect run again.
  const [attempt, setAttempt] = useState(0)
  const [helpers, setHelpers] = useState<ChatHelper[]>([])
  const [state, setState] = useState<LoadState>('loading')
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew
  useEffect(() => {
    // Cleared first, so the helpers of the chat shown before don't stand under the new one while
    // it loads.
    setHelpers([])
    setState('loading')
    if (!conversationId) return
    // Turns false on cleanup; a reply that comes after a change of chat or a retry is then
    // dropped.
    let wanted = true
    /** What was pushed is newer than the reply to a request from before. */
    let pushed = false
    // Subscribed before the request goes out, so a change that happens while it runs isn't missed.
    const unsubscribe = bridge.onEvent(event => {
      if (event.type !== 'helpers.changed' || event.conversationId !== conversationId) return
      pushed = true
      setHelpers(event.helpers)
    })
    bridge.listChatHelpers(conversationId).then(
      list => {
        if (!wanted) return
        // A reply that lost to a push is discarded, yet the load still counts as ready.
        if (!pushed) setHelpers(list)
        setState('ready')
      },
      failure => wanted && setState({ error: requestFailure(failure) }),
    )
    // Runs before each new attempt, on a change of chat and when the panel goes away, so one
    // subscription is live at a time.
    return () => {
      wanted = false
      unsubscribe()
    }
  }, [bridge, conversationId, attempt])
  return { helpers, state, load: () => setAttempt(attempt + 1) }
}
