// The chat in its plainest form: what was said, and a box to answer in.
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { composerKey } from '../store/composer.ts'
import type { ShownRow } from '../store/rows.ts'
import { EMPTY_CHAT } from '../store/state.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { EmptyState } from '../ui/empty-state.tsx'
import { ScreenHeader } from '../ui/screen-header.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { describeTool, toolSummary } from './tool-wording.ts'

export function ChatView() {
  const agent = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId))
  const title = useAppStore(({ conversations, activeId }) => conversations.find(({ id }) => id === activeId)?.title)
  if (!agent) return <NobodyHere />
  return (
    <div className="flex h-full flex-col">
      <ScreenHeader title={title || 'New chat'} />
      <Transcript name={agent.name} />
      <Turn />
      <MessageBox name={agent.name} />
    </div>
  )
}

function NobodyHere() {
  const starting = useAppStore(({ connection, agentsLoaded }) => connection?.status !== 'ready' || !agentsLoaded)
  const failed = useAppStore(({ connection }) => connection?.status === 'error')
  const setNewAgentOpen = useAppStore(state => state.setNewAgentOpen)
  if (failed) return <EmptyState title="Can't connect to Letta" />
  if (starting) return <EmptyState icon={<Spinner size={20} />} title="Starting Letta" />
  return (
    <EmptyState
      title="Meet your first companion"
      actions={
        <Button look="first" onClick={() => setNewAgentOpen(true, 'companion')}>
          Create a companion
        </Button>
      }
    >
      Create a companion to talk with, or connect one you already know. You can work with files together too.
    </EmptyState>
  )
}

const textOf = (row: ShownRow) => {
  if (row.kind === 'compaction') return row.summary
  return row.kind === 'tool_call' ? describeTool(row.toolName, row.toolInput).label : row.text
}

function Transcript({ name }: { name: string }) {
  const { rows, running, error, historyError } = useAppStore(state => state.chats[composerKey(state)] ?? EMPTY_CHAT)
  const end = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: new rows are followed
  useEffect(() => {
    end.current?.scrollIntoView()
  }, [rows])
  const failure = error ?? historyError
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-6 py-5">
      <div className="mx-auto flex max-w-[736px] flex-col gap-4 leading-relaxed">
        {rows.map(row => (
          <div key={row.key} className="whitespace-pre-wrap break-words">
            <span className="font-medium text-quiet text-sm">{row.kind === 'user' ? 'You' : name}</span>
            <p>{textOf(row)}</p>
          </div>
        ))}
        {running && <Spinner className="text-quiet" />}
        {failure && (
          <p role="alert" className="text-bad">
            {failure}
          </p>
        )}
        <div ref={end} />
      </div>
    </div>
  )
}

/** What the reply waits for, and the way to end it. */
function Turn() {
  const running = useAppStore(state => state.chats[composerKey(state)]?.running)
  const request = useAppStore(state => state.chats[composerKey(state)]?.approvals[0])
  const respond = useAppStore(state => state.respondApproval)
  const stop = useAppStore(state => state.stop)
  if (!running && !request) return null
  return (
    <div className="mx-auto flex w-full max-w-[784px] items-center gap-2 px-6 pb-2">
      <span className="min-w-0 flex-1 truncate text-quiet">
        {request && `Wants to use ${request.toolName}: ${toolSummary(request.input)}`}
      </span>
      {request && (
        <>
          <Button small look="first" onClick={() => void respond(request.requestId, { behavior: 'allow' })}>
            Allow
          </Button>
          <Button small onClick={() => void respond(request.requestId, { behavior: 'deny' })}>
            Deny
          </Button>
        </>
      )}
      <Button small look="plain" onClick={() => void stop()}>
        Stop
      </Button>
    </div>
  )
}

function MessageBox({ name }: { name: string }) {
  const draft = useAppStore(state => state.drafts[composerKey(state)] ?? '')
  const setDraft = useAppStore(state => state.setDraft)
  const send = useAppStore(state => state.send)
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send(draft)
  }
  return (
    <div className="mx-auto flex w-full max-w-[784px] items-end gap-2 px-6 pb-5">
      <textarea
        aria-label={`Write to ${name}`}
        placeholder={`Write to ${name}`}
        rows={2}
        value={draft}
        onChange={event => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        className="min-w-0 flex-1 resize-none rounded-sheet border border-line-strong bg-card px-4 py-3 shadow-lifted placeholder:text-hint focus:border-accent focus:outline-none"
      />
      <Button look="first" onClick={() => void send(draft)}>
        Send
      </Button>
    </div>
  )
}
