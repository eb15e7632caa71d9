// One row of a transcript, in the form that its kind asks for.
import { memo, type ReactNode, useState } from 'react'
import { summarisedWordsAre } from '../../store/history/summarised-words.ts'
import { isChannelTool } from '../../store/rows/channel-calls.ts'
import type { ShownRow } from '../../store/rows/rows.ts'
import type { QuestionResponse } from '../../store/sending/question-answers.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Chevron, Disclosure, QuietToggle } from '../../ui/disclosure.tsx'
import { Avatar } from '../../ui/pictures/avatar.tsx'
import { QuestionCard } from '../approvals/question-card.tsx'
import { questionsOf } from '../approvals/question-rows.ts'
import { MDContent } from '../markdown/md-content.tsx'
import { ChannelReply } from '../messages/channel-reply.tsx'
import { useTranscriptLook } from '../messages/message-look.ts'
import { UserMessage } from '../messages/user-message.tsx'
import type { CallProgress } from '../tool-calls/call-progress.ts'
import { ToolWithContent } from '../tool-calls/tool-content.tsx'
import { TranscriptTimestamp } from './transcript-time.tsx'

export interface TranscriptRowProps {
  /**
   * Compared by identity, as are the other props. A caller that made a new object for an unchanged
   * row would have it drawn again with each word that streams in.
   */
  row: ShownRow
  /** The last row of a chat that is running. */
  active?: boolean
  /**
   * Left out for a call that neither runs nor waits for permission. Without a result it then
   * counts as unanswered.
   */
  progress?: CallProgress
  /** A channel's message that is on its way right now. */
  channelPending?: boolean
  /**
   * Used by tool calls alone, to shorten the paths they show.
   */
  cwd: string
  /**
   * Reaches only a card of questions. While it is missing, the card shows them as still open.
   */
  answer?: QuestionResponse
}

/** Drawn again only when one of these changes, so that a reply that streams draws its own row. */
export const TranscriptRow = memo(function TranscriptRow(props: TranscriptRowProps) {
  const { row, active = false, progress, channelPending = false, cwd, answer } = props
  // Each kind returns from its own case and there is no default, so a new kind of row draws
  // nothing until it gets a case here.
  switch (row.kind) {
    case 'user':
      return (
        <div className="flex flex-col">
          <UserMessage row={row} />
          <div className="ml-auto">
            <TranscriptTimestamp date={row.date} />
          </div>
        </div>
      )
    // Words of the companion come with its picture; thoughts and ordinary calls only keep its
    // column free, so that all of them line up.
    case 'assistant':
      return (
        <CompanionSide pictured>
          <AssistantText text={row.text} />
          <TranscriptTimestamp date={row.date} />
        </CompanionSide>
      )
    case 'reasoning':
      return (
        <CompanionSide>
          <Reasoning text={row.text} active={active} />
        </CompanionSide>
      )
    case 'compaction':
      return <Compaction summary={row.summary} />
    case 'tool_call': {
      // Null for a call whose result holds no questions, which then falls to the ordinary form
      // below.
      const receipt = questionsOf(row)
      // Asked before the receipt is used: a message to a channel is something the companion said,
      // so it gets the picture and never the form of a tool call.
      if (isChannelTool(row.toolName))
        return (
          <CompanionSide pictured>
            <ChannelReply row={row} pending={channelPending} />
          </CompanionSide>
        )
      return (
        <CompanionSide>
          {receipt ? (
            <QuestionCard receipt={receipt} answer={answer} />
          ) : (
            <ToolWithContent row={row} progress={progress} cwd={cwd} />
          )}
        </CompanionSide>
      )
    }
  }
})

/** A companion with a picture has it beside what it says; the rest stands below one another with that. */
export function CompanionSide({ pictured, children }: { pictured?: boolean; children: ReactNode }) {
  const { companion, companionPicture } = useTranscriptLook()
  // With no picture there is no column to keep free, and the content takes the whole width.
  if (!companionPicture) return <div className="min-w-0">{children}</div>
  return (
    <div className="grid grid-cols-[28px_minmax(0,1fr)] gap-3">
      {pictured ? <Avatar name={companion} src={companionPicture} px={28} /> : <span />}
      <div className="min-w-0">{children}</div>
    </div>
  )
}

function AssistantText({ text }: { text: string }) {
  const { overPicture } = useTranscriptLook()
  // On a plain page the text needs no ground of its own. Over a picture it gets a blurred,
  // half-clear sheet, as wide as its words and at most as wide as the column.
  if (!overPicture) return <MDContent said text={text} />
  return (
    <div className="w-fit max-w-full rounded-sheet bg-page/80 px-3.5 py-2.5 backdrop-blur-md">
      <MDContent said text={text} />
    </div>
  )
}

/**
 * Thoughts are shown as plain text with their line ends kept, not as Markdown. Only the word in
 * the summary tells whether the thinking still goes on.
 */
const Reasoning = ({ text, active }: { text: string; active: boolean }) => (
  <Disclosure
    summary={active ? <span className="animate-pulse motion-reduce:animate-none">Thinking</span> : <span>Thought</span>}
  >
    {() => (
      <p
        dir="auto"
        className="mt-1 ml-1.5 whitespace-pre-wrap border-line border-l-2 pl-3.5 text-quiet leading-normal [overflow-wrap:anywhere]"
      >
        {text}
      </p>
    )}
  </Disclosure>
)

function Compaction({ summary }: { summary: string }) {
  // Kept by the row itself, so each summary opens alone, and one that is unmounted comes back
  // closed.
  const [open, setOpen] = useState(false)
  // Read from the store when drawn, since the sentence depends on its state and not on the row.
  const whereabouts = useAppStore(state => summarisedWordsAre('They', state))
  return (
    <div className="py-1">
      <div className="flex items-center gap-[18px]">
        <span aria-hidden className="h-px flex-1 bg-line" />
        <QuietToggle
          open={open}
          onToggle={setOpen}
          tooltip={`To make room, older messages were summarised. ${whereabouts}`}
        >
          <Chevron open={open} />
          Earlier messages were summarised
        </QuietToggle>
        <span aria-hidden className="h-px flex-1 bg-line" />
      </div>
      {open && (
        <div className="mx-auto mt-2 max-w-xl whitespace-pre-wrap rounded-box bg-panel px-4 py-3 leading-normal [overflow-wrap:anywhere]">
          {summary || '(No summary text was kept.)'}
        </div>
      )}
    </div>
  )
}
