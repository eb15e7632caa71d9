// A companion's home: who it is, what needs the person now, what was last said, and what it has beyond chat.

import { useEffect, useMemo, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentSummary } from '../../../bridge/records/agents.ts'
import { modelLabel } from '../../store/model-choice.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { PlusIcon } from '../../ui/icons.tsx'
import { Eyebrow } from '../../ui/layout/prose.tsx'
import { Column } from '../../ui/layout/screen.tsx'
import { Avatar } from '../../ui/pictures/avatar.tsx'
import { Dot, type Tone } from '../../ui/states/dot.tsx'
import { LockedCompanion } from '../../ui/states/locked-companion.tsx'
import { OpenedByHand } from '../../ui/states/opened-by-hand.tsx'
import { BeyondChat } from './beyond-chat.tsx'
import { activityCounts, recentChats } from './chat-activity.ts'
import { connectionLine } from './presence-copy.ts'
import { usePresenceRounds } from './presence-refresh.ts'
import { RecentChats } from './recent-chats.tsx'

/**
 * Renders nothing while the chosen id matches no agent, so Home and its hooks can count on having
 * one.
 */
export function PresenceView() {
  const agent = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId))
  return agent && <Home agent={agent} />
}

function Home({ agent }: { agent: AgentSummary }) {
  const chats = useAppStore(state => state.conversations)
  // Kept until the conversations change, so other store updates don't sort the list again.
  const recent = useMemo(() => recentChats(chats), [chats])
  // The times are joined into one string, such as '300,200', which changes as soon as one of the
  // shown chats moves. Without chats it is empty, which the refresh takes as nothing shown yet.
  const rounds = usePresenceRounds(agent.id, recent.map(({ updatedAt }) => updatedAt).join())
  return (
    <div className="h-full bg-[length:100%_260px] bg-linear-to-b from-chosen/60 to-transparent bg-no-repeat">
      <Column>
        <div className="drags-window absolute inset-x-0 top-0 h-10" />
        <Identity agent={agent} />
        <LockedCompanion />
        <OpenedByHand />
        <NowStrip />
        <RecentChats agent={agent} chats={recent} rounds={rounds} />
        <BeyondChat agent={agent} rounds={rounds} />
      </Column>
    </div>
  )
}

/** The browser notes when this was first on screen: that is how long a start takes for the person. */
const TIMED = { elementtiming: 'home' }

/**
 * Covers each status by name; a missing connection is given the tone of 'connecting', in line with
 * its text.
 */
const CONNECTION_TONES = { ready: 'good', error: 'bad', connecting: 'neutral' } as const

function Identity({ agent }: { agent: AgentSummary }) {
  const picture = useAppStore(({ looks }) => looks?.agents[agent.id]?.avatar)
  const connection = useAppStore(state => state.connection)
  const model = useAppStore(({ models }) => modelLabel(agent.model, models))
  // Undefined until the conversations hold a main chat; the button is disabled for that long.
  const mainChat = useAppStore(({ conversations }) => conversations.find(({ main }) => main)?.id)
  const openChat = useAppStore(state => state.openChat)
  const mainButton = useRef<HTMLButtonElement>(null)
  // While nothing else has the keyboard, Enter leads to the conversation.
  useEffect(() => {
    // The body is the active element when nothing has focus. An open dialog is checked separately,
    // as focus may not have moved into it yet.
    const isFree = document.activeElement === document.body && !document.querySelector('[role=dialog]')
    // Runs again when the main chat's id appears, because a disabled button can't take focus
    // before that. `focusVisible: false` asks the browser not to draw a focus ring the person
    // didn't cause.
    if (mainChat && isFree) mainButton.current?.focus({ focusVisible: false })
  }, [mainChat])
  return (
    <header className="mt-4 flex flex-wrap items-center gap-x-5 gap-y-4">
      <Avatar name={agent.name} src={picture} px={88} className="shadow-lifted ring-4 ring-page" />
      <div className="flex min-w-48 flex-1 flex-col items-start gap-0.5">
        <p className="flex items-center gap-2 text-quiet text-sm">
          <Dot tone={CONNECTION_TONES[connection?.status ?? 'connecting']} />
          {connectionLine(connection)}
        </p>
        <h1 {...TIMED} className="wrap-anywhere font-semibold text-[2rem] leading-tight tracking-tight">
          {agent.name}
        </h1>
        {agent.description && (
          <p title={agent.description} className="wrap-anywhere line-clamp-3 text-pretty text-quiet leading-normal">
            {agent.description}
          </p>
        )}
        <p className="max-w-full truncate text-hint text-sm">{model}</p>
      </div>
      <div className="flex gap-2">
        <Button
          ref={mainButton}
          data-opens-main-chat
          look="first"
          disabled={!mainChat}
          onClick={() => mainChat && openChat(mainChat)}
        >
          Open main chat
        </Button>
        <Button onClick={() => openChat(null)}>
          <PlusIcon />
          New chat
        </Button>
      </div>
    </header>
  )
}

/**
 * Shows either one sentence or the chips. As a status region it has changes read out by screen
 * readers without taking focus.
 */
function NowStrip() {
  const loaded = useAppStore(state => state.conversationsLoaded)
  const failed = useAppStore(({ connection }) => connection?.status === 'error')
  // `activityCounts` builds a new object on each call. `useShallow` compares the three numbers
  // instead, without which each result would look like a change.
  const { running, waiting, replied } = useAppStore(useShallow(activityCounts))
  // The words double as React keys further down, so the three must stay different from one
  // another.
  const counts: [count: number, what: string, tone: Tone][] = [
    [running, running === 1 ? 'active thread' : 'active threads', 'accent'],
    [waiting, 'waiting for you', 'warn'],
    [replied, replied === 1 ? 'new reply' : 'new replies', 'accent'],
  ]
  const chips = counts.filter(([count]) => count > 0)
  // The order matters: while nothing is loaded, a failed connection isn't mentioned here, and once
  // loaded it hides the chips even if there are counts. With chips to show, the last step gives
  // `false`, and the chips are rendered.
  const sentence = !loaded
    ? 'Checking conversation activity…'
    : failed
      ? 'Connection needs attention'
      : chips.length === 0 && 'Nothing visible needs your attention'
  return (
    <div
      role="status"
      aria-label="Now"
      className="flex min-h-12 flex-wrap items-center gap-x-2 gap-y-1.5 border-line border-y py-2"
    >
      <span aria-hidden className="mr-2">
        <Eyebrow>Now</Eyebrow>
      </span>
      {sentence ? (
        <span className={loaded && failed ? 'text-bad' : 'text-quiet'}>{sentence}</span>
      ) : (
        chips.map(([count, what, tone]) => (
          <span
            key={what}
            className="flex min-h-7 items-center gap-2 rounded-full border border-line bg-card px-3 font-medium text-sm"
          >
            <Dot tone={tone} />
            {count} {what}
          </span>
        ))
      )}
    </div>
  )
}
