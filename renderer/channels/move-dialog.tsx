// Shows what giving a bot to another companion would change, and asks.

import { useEffect, useState } from 'react'
import type { ChannelAccount } from '../../bridge/records/channels.ts'
import type { BotReassignPreview } from '../../bridge/requests/channels.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { counted } from '../ui/counted.ts'
import { Select } from '../ui/forms/field.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { Dialog } from '../ui/overlays/dialog.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { type Card, useCompanionName } from './card.ts'

/**
 * Each choice of companion asks the bridge for a preview of the move. Move stays disabled until
 * the preview for the present choice has come, and the request is then built from that preview and
 * not from the select, so what is sent is what the person was shown.
 */
export function MoveDialog({ bot, card, onClose }: { bot: ChannelAccount; card: Card; onClose: () => void }) {
  const bridge = useBridge()
  const nameOf = useCompanionName()
  // The card's own companion is left out, so a bot can't be moved to where it is. The filter runs
  // outside the selector, which thereby hands back the stored list and not a new array on each
  // call.
  const others = useAppStore(state => state.agents).filter(({ id }) => id !== card.agentId)
  // For a bot in conflict the likely choice is the one whom its messages reach already.
  const [chosen, setChosen] = useState((others.find(({ id }) => id === bot.boundAgentId) ?? others[0])?.id ?? '')
  // An answer is kept together with the companion it was asked for, since the choice may have
  // changed by the time it is drawn.
  const [seen, setSeen] = useState<{ of: string; preview?: BotReassignPreview; error?: string }>()
  const { channelId } = card
  const { accountId } = bot

  useEffect(() => {
    // Cleared when the choice changes or the dialog goes away, so a late answer is dropped.
    // Without it, after choosing A and then B, an answer for A that came last would replace the
    // one for B, and the dialog would stay at "Checking…".
    let isLatest = true
    bridge.previewChannelBotReassign(channelId, accountId, chosen).then(
      preview => isLatest && setSeen({ of: chosen, preview }),
      error => isLatest && setSeen({ of: chosen, error: requestFailure(error) }),
    )
    return () => {
      isLatest = false
    }
  }, [bridge, channelId, accountId, chosen])

  // Right after a new choice, the state still holds the answer for the one before. It counts as
  // nothing here, which disables Move and hides the old text or error in the same render.
  const { preview, error } = seen?.of === chosen ? seen : {}
  function move({ fromAgentId, toAgentId, connection }: BotReassignPreview) {
    // The dialog is closed before the request starts, so the outcome can't be shown in it.
    onClose()
    card.act(() => bridge.reassignChannelBot({ channelId, accountId, fromAgentId, toAgentId, connection }))
  }
  const actions = (
    <>
      <Button look="plain" onClick={onClose}>
        Cancel
      </Button>
      <Button look="first" disabled={!preview} onClick={() => preview && move(preview)}>
        Move
      </Button>
    </>
  )

  return (
    <Dialog open onClose={onClose} title="Move to another companion" width="small" actions={actions}>
      <div className="flex flex-col gap-3">
        <Select label="Companion" data-autofocus value={chosen} onChange={event => setChosen(event.target.value)}>
          {others.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </Select>
        <Failure>{error}</Failure>
        {!preview && !error && <Note>Checking…</Note>}
        {preview && (
          <>
            <p className="wrap-anywhere leading-normal">
              Move {bot.name} to {nameOf(chosen)}? Its chats will go to that companion's main chat.
            </p>
            <Note>{whatChanges(preview, card.companion)}</Note>
          </>
        )}
      </div>
    </Dialog>
  )
}

/**
 * Sentences that don't apply become false and are filtered out before joining. With no routes, no
 * reset chats and a bot that isn't running, this gives "It has no chats yet. The bot stays
 * switched off."
 */
const whatChanges = ({ movingRoutes, resetChats, running }: BotReassignPreview, companion: string) =>
  [
    movingRoutes === 0 ? 'It has no chats yet.' : `${counted(movingRoutes, 'chat')} will move.`,
    resetChats > 0 && `${resetChats} of them had a chat of ${resetChats === 1 ? 'its' : 'their'} own.`,
    movingRoutes > 0 && `What was said so far stays with ${companion}.`,
    running ? 'The bot pauses during the move, then answers again.' : 'The bot stays switched off.',
  ]
    .filter(Boolean)
    .join(' ')
