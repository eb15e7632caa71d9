/*
 * Turns the open chat's token counts into a toolbar ring with a percentage, and offers a menu that
 * sets how large that chat's context may grow. The counts come from the store and are dropped when
 * another model is picked for the next message. The chat's own limit outranks the window that came
 * with the counts, and both pass a range check before they are divided. A chosen size goes back
 * through the store, and a refusal becomes a notice. The main chat gets a way to the agent's
 * settings instead of sizes of its own.
 */
import { messageOf } from '../../../ground/message-of.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { summarisedWordsAre } from '../../store/history/summarised-words.ts'
import { resolveModel, selectModel } from '../../store/model-choice.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { MenuItem, MenuLabel, MenuSeparator } from '../../ui/overlays/menu.tsx'
import { MeterRing } from '../../ui/states/meter-ring.tsx'
import { ToolbarChip, ToolbarMenu } from './toolbar-chip.tsx'

/** Context sizes that a chat can be given, in tokens. */
const SIZES = [16_000, 32_000, 64_000, 100_000, 200_000, 500_000, 1_000_000]

/** "32k", "1.5M". */
const compact = (tokens: number) =>
  new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 }).format(tokens).replace('K', 'k')

/**
 * Gives null for missing, NaN, infinite or too small values, so that what follows has one case to
 * test. The bound is inclusive: 0 passes with a least of 0, but not with Number.MIN_VALUE, the
 * smallest number above zero.
 */
const atLeast = (least: number, value: number | null | undefined) =>
  value !== null && value !== undefined && Number.isFinite(value) && value >= least ? value : null

/** What the chat's last model has counted says nothing of the one that is picked for the next message. */
function picksAnotherModel(state: AppState): boolean {
  // An override alone isn't enough, since it may name the model that the chat would use anyway. So
  // the choice is resolved twice, with the overrides and without them, and only a different
  // outcome counts. If neither resolves, both are undefined and the answer is false.
  const key = composerKey(state)
  const modelIn = (choices: AppState) => resolveModel(selectModel(choices, key), state.models)?.model
  return key in state.modelOverrides && modelIn(state) !== modelIn({ ...state, modelOverrides: {} })
}

/** How full the open chat's context is, and how large it may grow. */
export function ContextMeter() {
  const shown = useAppStore(({ settings }) => settings?.showUsage ?? true)
  const chat = useAppStore(({ conversations, activeId }) => conversations.find(({ id }) => id === activeId))
  const known = useAppStore(({ chats, activeId }) => (activeId ? chats[activeId]?.usage : null))
  // Null here makes the whole meter fall back to its waiting text, rather than measure one model's
  // tokens against another's window.
  const usage = useAppStore(picksAnotherModel) ? null : known
  // Unlike the usage, this follows the model picked for the next message, override included, so
  // the marks in the size list fit what is about to be used.
  const listed = useAppStore(
    state => resolveModel(selectModel(state, composerKey(state)), state.models)?.model.contextWindow,
  )
  const originals = useAppStore(state => summarisedWordsAre('The originals', state))
  const store = useStoreApi()
  // Stands below the hooks, which React needs to be called in the same order at every render.
  if (!shown || !chat) return null

  const limit = chat.contextWindowLimit ?? null
  // The size must be above zero because it divides. A limit of 32,000 wins over a counted window
  // of 200,000; a limit of 0 gives null and doesn't fall back to the counted window.
  const size = atLeast(Number.MIN_VALUE, limit ?? usage?.contextWindow)
  const used = atLeast(0, usage?.contextTokens)
  // 50,000 used of 200,000 gives 0.25, shown as 25%. The fraction may pass 1 when the limit is set
  // below what is already in use: the text then says more than 100%, while the bar in the menu
  // stops at its full width.
  const fraction = size !== null && used !== null ? used / size : null
  const percent = fraction === null ? null : Math.round(fraction * 100)
  const reading =
    fraction === null
      ? 'Waiting for fresh context usage and the active context limit.'
      : `${used!.toLocaleString()} of ${size!.toLocaleString()} tokens (${percent}%)`
  // The set drops a listed size that is already among the fixed ones. Any other is sorted into
  // place: 128,000 comes between 100,000 and 200,000. The comparison function is needed because
  // sort compares as text by default.
  const sizes = [...new Set(listed ? [...SIZES, listed] : SIZES)].sort((a, b) => a - b)
  const remark = (tokens: number) => {
    // With 200,000 listed, 100,000 has no remark, 200,000 is "(listed)" and 500,000 is "(above
    // listed)". Larger sizes can still be chosen.
    if (!listed || tokens < listed) return ''
    return tokens === listed ? ' (listed)' : ' (above listed)'
  }

  // Null takes the chat's own limit away, so that it follows the agent again. The chat is certain
  // to exist here, as the component has returned before this point without one.
  function setWindow(tokens: number | null) {
    const { setChatContextWindow, setNotice } = store.getState()
    setChatContextWindow(chat!.id, tokens).catch(error => setNotice(messageOf(error)))
  }

  return (
    <ToolbarMenu
      align="end"
      button={
        <ToolbarChip
          label={percent === null ? 'Context usage' : `Context ${percent}% full`}
          tooltip="How full this chat's context is"
          aria-description={reading}
        >
          <MeterRing fraction={fraction} size={16} />
          <span className="tabular-nums">{percent === null ? '–' : `${percent}%`}</span>
        </ToolbarChip>
      }
    >
      <MenuLabel>Context</MenuLabel>
      <div className="flex w-72 flex-col gap-2 px-2 pb-2 text-sm leading-normal">
        {fraction !== null && (
          <div className="h-1.5 overflow-hidden rounded-full bg-well">
            <div className="h-full rounded-full bg-accent" style={{ width: `${Math.min(1, fraction) * 100}%` }} />
          </div>
        )}
        <p>{reading}</p>
        {usage && usage.promptTokens + usage.completionTokens > 0 && (
          <p className="text-quiet">
            Last reply: {compact(usage.promptTokens)} read, {compact(usage.completionTokens)} written
          </p>
        )}
        <p className="text-quiet">When it fills up, older messages are summarised to make room. {originals}</p>
      </div>
      <MenuSeparator />
      {chat.main ? (
        <>
          <p className="px-2 py-1.5 text-quiet text-sm">The main chat uses the agent's context size.</p>
          <MenuItem onSelect={() => store.getState().setAgentSettingsOpen(true)}>Change it in Agent settings…</MenuItem>
        </>
      ) : (
        <>
          <MenuLabel>Context size for this chat</MenuLabel>
          <MenuItem chosen={limit === null} onSelect={() => setWindow(null)}>
            Same as the agent
          </MenuItem>
          {sizes.map(tokens => (
            <MenuItem key={tokens} chosen={tokens === limit} onSelect={() => setWindow(tokens)}>
              {compact(tokens)} tokens{remark(tokens)}
            </MenuItem>
          ))}
          <p className="w-72 px-2 py-1.5 text-quiet text-sm leading-normal">
            Bigger keeps more of the chat in view but costs more per reply.
          </p>
        </>
      )}
    </ToolbarMenu>
  )
}
