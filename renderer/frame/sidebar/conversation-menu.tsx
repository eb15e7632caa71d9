/*
 * Offers the actions for one chat and hands them to the store, apart from renaming and resuming,
 * which go to the parent through callbacks. Pin, star and icon all pass through `organise`, which
 * locks those three entries while a change is being saved. The icon dialog is drawn beside the
 * menu and not inside it, so it can outlive the menu's closing. For the main chat, renaming,
 * resuming and archiving are left out.
 */
import { useState } from 'react'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { ChatPreferencePatch } from '../../../bridge/requests/chat-preferences.ts'
import { DEFAULT_CHAT_PREFERENCE } from '../../store/chat-list/organisation-actions.ts'
import { draftKey } from '../../store/kept-drafts.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { MoreIcon } from '../../ui/icons.tsx'
import { Menu, MenuItem, MenuSeparator } from '../../ui/overlays/menu.tsx'
import { ChatIconDialog } from './chat-icon-dialog.tsx'
import { displayTitle } from './organise-chats.ts'

interface ConversationMenuProps {
  conversation: ConversationSummary
  onRename: (chat: ConversationSummary) => void
  onResume: (chat: ConversationSummary) => void
  tabIndex: number
}

/** What can be done with a chat of the list. */
export function ConversationMenu({ conversation, onRename, onResume, tabIndex }: ConversationMenuProps) {
  const { id, main } = conversation
  // The actions are fetched from the store at the moment of the click, so the menu need not
  // subscribe to them.
  const store = useStoreApi()
  const preference = useAppStore(({ chatPreferences }) => chatPreferences[id] ?? DEFAULT_CHAT_PREFERENCE)
  // Until the preferences are loaded, `preference` may be the mere default, and a toggle worked
  // out from it could turn the wrong way.
  const organised = useAppStore(state => state.chatPreferencesLoaded)
  const [saving, setSaving] = useState(false)
  const [choosesIcon, setChoosesIcon] = useState(false)
  // Also keeps a second click from working on the old value: Pin sends the opposite of what is
  // shown, so two quick clicks could both send `pinned: true`.
  const fixed = saving || !organised

  // Unlocks the entries whether saving succeeds or fails, and passes a failure on to the caller.
  // The icon dialog gets this promise as it is and can tell a failed save from a finished one,
  // while `fromMenu` swallows the failure.
  async function organise(patch: ChatPreferencePatch) {
    setSaving(true)
    try {
      await store.getState().updateChatPreference(id, patch)
    } finally {
      setSaving(false)
    }
  }
  /** The store has told of a failure by then. */
  const fromMenu = (patch: ChatPreferencePatch) => void organise(patch).catch(() => {})

  return (
    <>
      <Menu
        align="end"
        button={
          <button
            type="button"
            aria-label="Chat options"
            tabIndex={tabIndex}
            className="absolute right-1 grid size-7 place-items-center rounded-control -outline-offset-2 text-quiet opacity-0 hover:text-ink focus-visible:opacity-100 group-has-focus-visible:opacity-100 group-hover:opacity-100 data-[popup-open]:opacity-100"
          >
            <MoreIcon />
          </button>
        }
      >
        <MenuItem disabled={fixed} onSelect={() => fromMenu({ pinned: !preference.pinned })}>
          {preference.pinned ? 'Unpin chat' : 'Pin chat'}
        </MenuItem>
        <MenuItem disabled={fixed} onSelect={() => fromMenu({ starred: !preference.starred })}>
          {preference.starred ? 'Unstar chat' : 'Star chat'}
        </MenuItem>
        <MenuItem disabled={fixed} onSelect={() => setChoosesIcon(true)}>
          Choose icon…
        </MenuItem>
        <MenuSeparator />
        {!main && <MenuItem onSelect={() => onRename(conversation)}>Rename</MenuItem>}
        <MenuItem onSelect={() => void store.getState().forkConversation(id)}>Fork chat</MenuItem>
        <MenuItem onSelect={() => void store.getState().compactConversation(id)}>Summarise older messages</MenuItem>
        <MenuItem onSelect={() => void store.getState().exportConversation(id)}>Save as Markdown…</MenuItem>
        {!main && (
          <>
            <MenuItem onSelect={() => onResume(conversation)}>Resume in Verur Uzaz</MenuItem>
            <MenuSeparator />
            <MenuItem danger onSelect={() => void store.getState().archiveConversation(id)}>
              Archive
            </MenuItem>
          </>
        )}
      </Menu>
      {choosesIcon && (
        <ChatIconDialog
          title={displayTitle(conversation)}
          icon={preference.icon}
          keptAs={draftKey(`icon ${id}`, conversation.agentId)}
          onSave={icon => organise({ icon })}
          onClose={() => setChoosesIcon(false)}
        />
      )}
    </>
  )
}
