/*
 * Draws one tool call that sends something through a channel, as a header line, the sent text,
 * audio players, an error and a foldout with the raw call. The tool's input is normalised once,
 * and the wording helpers derive reply, target, operation and outcome from it. Without a reply
 * text, the tool's detail or a fixed sentence takes its place. The error line needs a failed
 * result that does not count as cut off.
 */
import type { ToolRow } from '../../store/rows/rows.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { SendIcon } from '../../ui/icons.tsx'
import { MDContent } from '../markdown/md-content.tsx'
import { findAudio } from '../media/found-audio.ts'
import {
  channelName,
  channelOperation,
  channelOutcome,
  channelReply,
  channelTarget,
  wasCutOff,
} from '../tool-calls/channel-wording.ts'
import { RawCall } from '../tool-calls/tool-call.tsx'
import { AudioPlayers } from '../tool-calls/tool-content.tsx'
import { asToolInput } from '../tool-calls/tool-input.ts'
import { describeTool } from '../tool-calls/tool-wording.ts'
import { useTranscriptLook } from './message-look.ts'

/**
 * Compared with what channelOperation returns, so the two texts must stay the same.
 */
const MESSAGE = 'Message attempt'

/** What a companion sends through a channel's bot. It claims no more than the result proves. */
export function ChannelReply({ row, pending }: { row: ToolRow; pending: boolean }) {
  const { overPicture } = useTranscriptLook()
  const { toolName, toolCallId, result } = row
  const input = asToolInput(row.toolInput)
  const reply = channelReply(toolName, input)
  const { detail } = describeTool(toolName, input)
  const target = channelTarget(input)
  const operation = channelOperation(input)
  // The prefix has to match the wording of channelTarget; a change there would silently drop the
  // "via" part. The string check is also what makes the cast below hold.
  const known = target.startsWith('Requested destination') && typeof input.channel === 'string'
  // Parts that don't apply are false or empty and are filtered out before joining, so no separator
  // stands alone. An ordinary message attempt doesn't name its operation.
  const header = [
    known && `via ${channelName(input.channel as string)}`,
    channelOutcome(row, pending),
    operation !== MESSAGE && operation,
  ]
  // Audio is looked for only when there is no reply text and the result is not an error.
  const audio = !reply && result && !result.isError ? findAudio(result.content) : []
  return (
    <div className="flex flex-col items-start gap-1.5">
      <div className="flex items-center gap-1.5 text-quiet text-sm">
        <SendIcon size={13} className="shrink-0" />
        {header.filter(Boolean).join(' · ')}
      </div>
      {reply ? (
        <div
          className={`max-w-full rounded-sheet rounded-bl-[4px] px-3.5 py-2.5 ${overPicture ? 'bg-page/80 backdrop-blur-md' : 'bg-panel'}`}
        >
          <MDContent said text={reply.text} />
        </div>
      ) : (
        <p>{detail || (operation === MESSAGE ? 'Message missing or invalid' : 'See attempt details')}</p>
      )}
      <AudioPlayers sources={audio} />
      {result?.isError && !wasCutOff(row) && (
        <p className="text-bad leading-normal [overflow-wrap:anywhere]">
          Didn't go through: {result.content.slice(0, 200)}
        </p>
      )}
      <Disclosure summary="Attempt details" className="w-full">
        {() => (
          <div className="flex flex-col gap-1 text-quiet text-sm leading-normal [overflow-wrap:anywhere]">
            <p>{target}</p>
            {result && !result.isError && <p>Tool acceptance is not proof of delivery or reading.</p>}
            <p>
              {operation} ·{' '}
              <span className="font-mono text-xs">
                {toolName} · {toolCallId}
              </span>
            </p>
            <RawCall row={row} />
          </div>
        )}
      </Disclosure>
    </div>
  )
}
