/*
 * Draws the composer's Send and Stop buttons from the state of the open chat. SendButtons decides
 * which of them stand there: Send alone when no reply runs, Stop alone during a reply with an
 * empty composer, and both once there is content. Both buttons subscribe to the store for their
 * look, but read it afresh when pressed, and then give the focus back to the composer.
 */
import { stopControl } from '../../execution/stop-control.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { ArrowUpIcon, StopIcon } from '../../ui/icons.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { Tooltip } from '../../ui/tooltip.tsx'
import { focusComposer } from './composer-focus.ts'
import { canSend, composerChat, hasContent, isComposerHeld, isReplying, stopReach } from './composer-state.ts'

const LOOK = 'grid size-[34px] shrink-0 place-items-center rounded-box transition-colors'

/** While a reply runs, Stop; and Send as soon as there is something to send. */
export function SendButtons({ disabled }: { disabled: boolean }) {
  // Without an activeId nothing counts as replying, so Send stands alone.
  const replying = useAppStore(state => state.activeId !== null && isReplying(state))
  const filled = useAppStore(hasContent)
  return (
    <div className="ml-1 flex gap-1">
      {replying && <StopButton />}
      {(!replying || filled) && <SendButton disabled={disabled} queues={replying} />}
    </div>
  )
}

function SendButton({ disabled, queues }: { disabled: boolean; queues: boolean }) {
  const store = useStoreApi()
  const ready = useAppStore(canSend)
  const held = useAppStore(state => state.activeId !== null && isComposerHeld(state))
  // The draft is looked up at the press, so the button needn't redraw with each typed letter and
  // still sends the latest text. A missing draft goes out as an empty string, which leaves room
  // for content other than text.
  function send() {
    const state = store.getState()
    void state.send(state.drafts[composerKey(state)] ?? '')
    focusComposer()
  }
  // A hold is checked first: during a reply with delivery held, the label says "on hold" rather
  // than promising to send when the agent finishes.
  const [label, tooltip] = held
    ? ['Queue on hold', 'Queue message while delivery is held (Enter)']
    : queues
      ? ['Queue message', 'Queue: sends when the agent finishes (Enter)']
      : ['Send', 'Send (Enter)']
  return (
    <Tooltip text={tooltip}>
      <button
        type="button"
        aria-label={label}
        disabled={disabled || !ready}
        onClick={send}
        className={`${LOOK} bg-accent text-on-accent enabled:hover:bg-accent-hover disabled:bg-well disabled:text-hint`}
      >
        <ArrowUpIcon size={18} strokeWidth={2.2} />
      </button>
    </Tooltip>
  )
}

/** It can always be pressed: when it can't stop the reply, it says why. */
function StopButton() {
  const store = useStoreApi()
  const controls = useAppStore(stopReach)
  const move = useAppStore(state => composerChat(state).move)
  const requested = useAppStore(state => composerChat(state).stopRequested === true)
  const { state, label, reason } = stopControl({ controls, move }, requested)
  const available = state === 'available'
  // The button carries aria-disabled instead of disabled, because a disabled button would get no
  // click and couldn't tell its reason. Without a reason, a press only moves the focus.
  function press() {
    const { stop, setNotice } = store.getState()
    if (available) void stop()
    else if (reason) setNotice(reason)
    focusComposer()
  }
  return (
    <Tooltip text={reason ?? label}>
      <button
        type="button"
        aria-label={reason ? `${label}: ${reason}` : label}
        aria-disabled={!available}
        onClick={press}
        className={`${LOOK} border border-line-strong text-ink hover:bg-hover ${available ? '' : 'opacity-50'}`}
      >
        {state === 'pending' ? <Spinner /> : <StopIcon size={20} />}
      </button>
    </Tooltip>
  )
}
