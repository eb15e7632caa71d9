// What a companion keeps in mind for one chat, and whether it may.

import { useId, useRef, useState } from 'react'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import type { Followup, FollowupsView } from '../../bridge/records/followups.ts'
import { LaterActions } from '../presence/planning/later-actions.tsx'
import { ownerOf } from '../store/connection/backend-identity.ts'
import { draftKey } from '../store/kept-drafts.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Disclosure } from '../ui/disclosure.tsx'
import { EmptyList } from '../ui/states/empty-state.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { ReadingState } from '../ui/states/reading-state.tsx'
import { useAskedOpening } from '../ui/use-asked-opening.tsx'
import { useKeptForm } from '../ui/use-kept-form.ts'
import { ItemCard } from './item-card.tsx'
import { ItemForm } from './item-form.tsx'
import { SettingsForm } from './settings-form.tsx'
import { showInView } from './show-in-view.ts'
import { useDrawnItems } from './use-drawn-items.ts'
import { useFollowups } from './use-followups.ts'
import { useKeyboardBack } from './use-keyboard-back.ts'

/**
 * Decides which chat the follow-ups belong to, or why there are none to show. Without a companion
 * there is nothing to ask for, and with a remote backend the panel explains that and never mounts
 * the part that reads follow-ups.
 */
export function IntentionsPanel() {
  const agentId = useAppStore(state => state.agentId)
  const activeId = useAppStore(state => state.activeId)
  const owner = useAppStore(ownerOf)
  const isOnServer = useAppStore(({ connection }) => connection?.backend === 'remote')
  if (!agentId) return <EmptyList>Select a companion to manage follow-ups.</EmptyList>
  if (isOnServer) {
    return (
      <div className="flex flex-col gap-4">
        <LaterActions current="intentions" />
        <EmptyList>
          Tallowmere can't keep things in mind for companions on your own server. It does for those on this computer and
          on Ruror Oviva.
        </EmptyList>
      </div>
    )
  }
  // With no chat open, the companion's main chat is used, so the part below is given a chat id in
  // either case.
  const chatId = activeId ?? mainChatId(agentId)
  // Owner and chat form the key, so a change of either mounts the panel anew. Without it, the
  // notice and the open "Remind later" box of one chat would still stand when another is shown.
  return <ScopedIntentions key={`${owner} ${chatId}`} agentId={agentId} chatId={chatId} />
}

/**
 * Manages the follow-ups of one chat. The reading, the policy and the busy flag come from
 * useFollowups and are handed on to the cards and both forms. The settings form shows when the
 * view has loaded with follow-ups switched off, or when "Manage" was pressed, so a view still
 * loading isn't taken for one that is switched off.
 */
function ScopedIntentions({ agentId, chatId }: { agentId: string; chatId: string }) {
  const bridge = useBridge()
  const heading = useId()
  const followups = useFollowups(agentId, chatId)
  // Changes go through run, which the cards share, so one busy flag and one error serve the whole
  // panel. The error's box is keyed by its text: a different message mounts a new box, whose ref
  // brings it into view.
  const { reading, view, policy, managing, busy, error, run } = followups
  // Set by catching up and cleared by nothing else here, so it stays beside the status until the
  // next catch-up replaces it or the panel is mounted anew.
  const [notice, setNotice] = useState('')
  // Holds a single id rather than a flag on each card, so opening the box of one item closes that
  // of another.
  const [reminding, setReminding] = useState<string | null>(null)
  // The draft is kept under both chat and companion, so an edit begun in one chat doesn't turn up
  // in another. It also remembers which item it is for: a card closes or renews the form only if
  // the ids match, and a change to one item leaves the text typed for another alone.
  const editing = useKeptForm<Followup>(draftKey(`followup-edit ${chatId}`, agentId))
  // Cards open the form through edit instead of through editing directly, which lets a question
  // come first when typed text would be replaced. That question has to be rendered below, or the
  // person could never answer it.
  const { open: edit, question } = useAskedOpening(editing)
  const standing = useRef<HTMLDivElement>(null)
  // Long lists are drawn in parts. end is the ref for an empty element after the last drawn card,
  // and more cards follow when that element comes into sight. Until a view has loaded, the list is
  // simply empty.
  const { drawn, end } = useDrawnItems(view?.items ?? [])
  const onFocus = useKeyboardBack(busy)
  // A loaded view has the first say, even when there is a reading error as well. The message that
  // follow-ups are unavailable therefore appears only when there is no view to show.
  const status = view?.status ?? (reading.error ? 'Follow-ups unavailable on this connection.' : 'Loading…')

  // Looks through recent messages for things to keep in mind. The notice is set after the bridge
  // has answered, so a failure leaves the previous notice as it was and shows up as the panel's
  // error.
  const catchUp = () =>
    run(async () => {
      const { scanned, proposed } = await bridge.scanFollowups(agentId, chatId)
      setNotice(`Caught up on ${scanned} messages; kept ${proposed} new things in mind.`)
      // The button stands a whole form below.
      showInView(standing.current)
    })

  return (
    <section
      aria-labelledby={heading}
      aria-busy={busy}
      onFocus={onFocus}
      className="flex flex-col gap-4 leading-normal"
    >
      <header className="flex flex-col gap-1">
        <h3 id={heading} className="font-semibold text-lg">
          Things your companion is keeping in mind
        </h3>
        <p className="text-quiet text-sm">
          Beta · Checks and new follow-ups run while Tallowmere is running, including in the tray. Quitting stops new
          checks and dispatches; it does not cancel work already accepted by the runtime.
        </p>
        <ScopeLine agentId={agentId} chatId={chatId} />
      </header>
      <LaterActions current="intentions" />
      <p className="text-quiet text-sm">
        Noticing sends your message text and open summaries to your chosen model and may cost credits. Temporary check
        conversations are archived, not deleted; archiving can fail. Timed follow-ups separately use your companion's
        model and may cost credits.
      </p>
      {policy.enabled && (
        <Button
          data-home
          className="self-start"
          aria-expanded={managing}
          onClick={() => followups.setManaging(!managing)}
        >
          {managing ? 'Close management' : 'Manage'}
        </Button>
      )}
      <HowThisWorks />
      <div ref={standing}>
        <Standing status={notice ? `${status} · ${notice}` : status} view={view} />
      </div>
      <ArchiveNotice failures={view?.capture.archiveFailures ?? 0} />
      {error && (
        // What failed may have been pressed far below.
        <div key={error} ref={showInView}>
          <InlineNotice kind="failure">{error}</InlineNotice>
        </div>
      )}
      <ReadingState reading={reading} />
      {((view && !policy.enabled) || managing) && <SettingsForm followups={followups} onCatchUp={catchUp} />}
      {view?.items.length === 0 && <EmptyList>No follow-ups in this conversation.</EmptyList>}
      {drawn.map(item => (
        <ItemCard
          key={item.id}
          item={item}
          followups={followups}
          reminding={reminding === item.id}
          onRemind={open => setReminding(open ? item.id : null)}
          onEdit={() => edit(item)}
          onChanged={() => editing.draft?.id === item.id && editing.close()}
          // What is typed for it stays, and can still be saved.
          onPostponed={({ revision, notBefore }) =>
            editing.draft?.id === item.id && editing.renew({ revision, notBefore })
          }
        />
      ))}
      {end && <div ref={end} />}
      <ItemForm followups={followups} editing={editing} />
      {question}
    </section>
  )
}

function ScopeLine({ agentId, chatId }: { agentId: string; chatId: string }) {
  const name = useAppStore(state => state.agents.find(agent => agent.id === agentId)?.name)
  const chat = useAppStore(state => state.conversations.find(chat => chat.id === chatId))
  // The main chat is known by its id or by its flag, since the conversation may not be in the
  // list. For other chats || also catches an empty title, so both that and a conversation that
  // isn't found become "Untitled chat".
  const title = chatId === mainChatId(agentId) || chat?.main ? 'Main chat' : chat?.title || 'Untitled chat'
  return (
    <p className="wrap-anywhere mt-1 font-medium">
      For {name ?? 'Selected companion'} · {title} · Checks while this app is open
    </p>
  )
}

const HowThisWorks = () => (
  <Disclosure summary="How this works">
    {() => (
      <div className="mt-1 flex flex-col gap-2 text-quiet text-sm">
        <p>
          Short-term memory for this companion and this conversation only. Checks and new timed follow-up dispatches
          require Tallowmere to be running, including in the tray. Quitting stops new checks and dispatches, not work
          already accepted by the runtime. That is true for Cloud companions too: this controller runs on this computer,
          not on a server. There is no hosted version of it.
        </p>
        <p>
          What is kept here comes from what you wrote. It is not an intention your companion formed, and a time arriving
          is never evidence that anything happened.
        </p>
      </div>
    )}
  </Disclosure>
)

/** How things stand: in the application, for this chat's audience, and with noticing. */
function Standing({ status, view }: { status: string; view: FollowupsView | null }) {
  // The defaults stand in while there is no view. A limit of 0 then hides the count, so "0 of 0
  // checks" never appears. The count is also left out when the reason already names the limit:
  // with 40, a reason containing "40 checks" stands alone, whereas "On." becomes "On. (1 of 40
  // checks today)".
  const { reason = 'Loading…', usedToday = 0, limit = 0 } = view?.capture ?? {}
  return (
    <div className="wrap-anywhere flex flex-col gap-1.5 rounded-box border border-line bg-panel px-3 py-2.5 text-sm">
      <p role="status" className="text-quiet">
        {status}
      </p>
      <p>{view?.audienceReason || 'Checking who can read this conversation…'}</p>
      <p>
        Noticing: {reason}
        {limit > 0 && !reason.includes(`${limit} checks`) && ` (${usedToday} of ${limit} checks today)`}
      </p>
    </div>
  )
}

function ArchiveNotice({ failures }: { failures: number }) {
  // Zero also stands for a view that hasn't loaded, so no warning shows before there is a count.
  if (failures < 1) return null
  return (
    <InlineNotice kind="warning">
      {failures === 1
        ? '1 temporary check conversation was not confirmed archived. It may still be in your Letta account’s conversation list, where you can archive or delete it yourself. Archiving is not deletion.'
        : `${failures} temporary check conversations were not confirmed archived. They may still be in your Letta account’s conversation list, where you can archive or delete them yourself. Archiving is not deletion.`}
    </InlineNotice>
  )
}
