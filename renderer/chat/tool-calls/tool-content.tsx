// What some tools give is worth seeing by itself: pictures, GIFs and sound stand in the transcript as content.
import { type ReactNode, useState } from 'react'
import { buildValues } from '../../../bridge/build-values.ts'
import { DetailsButton } from '../details-button.tsx'
import { AudioPlayer } from '../media/audio-player.tsx'
import { Picture, PicturePlaceholder, SavedImage, useImageFile } from '../media/chat-picture.tsx'
import { type AudioSource, findAudio } from '../media/found-audio.ts'
import { savedImage } from '../runtime-markup.ts'
import { callState, labelByNow } from './call-progress.ts'
import { ToolCall, type ToolCallProps } from './tool-call.tsx'
import { asToolInput, textOf } from './tool-input.ts'
import { knownTool } from './tool-table.ts'
import { makesSpeech } from './tool-wording.ts'

/** A call with what it gave, in the form that suits it. */
export function ToolWithContent(props: ToolCallProps) {
  const { row } = props
  const { toolName, toolInput } = row
  // A failed or unfinished call gives an empty text, so an error message is never searched for a
  // GIF, a saved image or sound.
  const given = row.result && !row.result.isError ? row.result.content : ''
  const input = asToolInput(toolInput)

  const shows = knownTool(toolName)?.shows
  // When no link is found, the call isn't lost: it falls through to the audio check and at last to
  // the plain tool line.
  const gif = shows === 'gif' && sentGif(given)
  if (gif) return <GifMessage {...props} url={gif} />
  const made = shows === 'made-image' && savedImage(given)
  if (made)
    return (
      <WithDetails {...props}>
        <SavedImage path={made} alt={textOf(input, 'prompt') || 'Image'} />
      </WithDetails>
    )
  // This needs only the path from the arguments, not the result, so the picture can appear while
  // the call still runs. A path that isn't text falls through to the plain line.
  if (shows === 'viewed-image' && typeof input.path === 'string') return <ViewedImage {...props} path={input.path} />

  const sources = findAudio(given)
  if (sources.length === 0) return <ToolCall {...props} />
  // For speech the sound is the message itself, so the call hides behind the details button and
  // the spoken text serves as transcript. Sound from other tools stands below a call line that
  // stays visible.
  if (makesSpeech(toolName))
    return (
      <WithDetails {...props}>
        <AudioPlayers sources={sources} transcript={textOf(input, 'text') || textOf(input, 'prompt')} />
      </WithDetails>
    )
  return (
    <div className="flex flex-col gap-2">
      <ToolCall {...props} />
      <AudioPlayers sources={sources} label="Audio" />
    </div>
  )
}

interface AudioPlayersProps {
  sources: AudioSource[]
  label?: string
  transcript?: string
}

/**
 * The key takes at most 200 characters of the value, so a long source doesn't make a long key.
 */
export const AudioPlayers = ({ sources, ...words }: AudioPlayersProps) =>
  sources.map(source => <AudioPlayer key={source.value.slice(0, 200)} source={source} {...words} />)

/**
 * The call is mounted only while the details are open, so its own opened state starts afresh each
 * time.
 */
function WithDetails({ children, credit, ...tool }: ToolCallProps & { children: ReactNode; credit?: ReactNode }) {
  const [open, setOpen] = useState(false)
  return (
    <div className="flex flex-col items-start gap-2">
      {children}
      <div className="flex gap-3">
        {credit}
        <DetailsButton open={open} onToggle={setOpen} />
      </div>
      {open && <ToolCall {...tool} />}
    </div>
  )
}

/**
 * The slash after the host is part of the match, so a longer host name that merely begins alike
 * doesn't count. The link runs from behind "GIF link: " to the next blank. Without a configured
 * host no GIF is recognized.
 */
function sentGif(result: string, { gifMediaHost } = buildValues): string | undefined {
  if (!gifMediaHost) return
  const start = `GIF link: https://${gifMediaHost}/`
  const at = result.indexOf(start)
  return at === -1 ? undefined : /^\S+/.exec(result.slice(at + 'GIF link: '.length))?.[0]
}

function GifMessage({ url, ...tool }: ToolCallProps & { url: string }) {
  // An empty site address becomes undefined below, which leaves the `href` out; an empty `href`
  // would lead back to the current page.
  const { gifSiteUrl } = buildValues
  const credit = (
    <a
      href={gifSiteUrl || undefined}
      target="_blank"
      rel="noreferrer"
      className="text-hint text-sm transition-colors hover:text-ink"
    >
      Powered by KLIPY
    </a>
  )
  return (
    <WithDetails {...tool} credit={credit}>
      <Picture lazy src={url} alt={textOf(tool.row.toolInput, 'query') || 'GIF'} />
    </WithDetails>
  )
}

function ViewedImage({ path, ...tool }: ToolCallProps & { path: string }) {
  const [open, setOpen] = useState(false)
  const read = useImageFile(path)
  // A failed read ends the wait, and so does a failed call while nothing has been read yet. If the
  // file could be read, the picture is shown even though the call failed.
  if (read?.failure || (!read && tool.row.result?.isError))
    return (
      <div>
        <ToolCall {...tool} />
        <p className="pl-[22px] text-hint text-sm leading-normal">
          The picture stays where the tool ran (not on this computer), so it can't be shown here.
        </p>
      </div>
    )
  // Both kinds of slash are split on, since the path may come from another system. Splitting gives
  // at least one piece, so `pop` finds a text.
  const name = path.split(/[/\\]/).pop()!
  // The label follows the call's state: for a.png it is "Looking at a.png" while it runs, "Looked
  // at a.png" when done and "Tried to look at a.png" after a failure.
  const looked = labelByNow(`Looked at ${name}`, 'look', callState(tool.row, tool.progress))
  return (
    <div className="flex flex-col items-start gap-2">
      {read?.src ? <Picture src={read.src} alt={name} title={looked} /> : <PicturePlaceholder />}
      <DetailsButton open={open} onToggle={setOpen} show={looked} />
      {open && <ToolCall {...tool} />}
    </div>
  )
}
