// A message that reached the companion through a bot.
import { SendIcon } from '../../ui/icons.tsx'
import { Picture, PicturePlaceholder, useImageFile } from '../media/chat-picture.tsx'
import type { ChannelAttachment, ChannelMessage } from '../runtime-markup.ts'
import { channelName } from '../tool-calls/channel-wording.ts'
import { AttachmentChip, Bubble, SaidText } from './person-side.tsx'

/**
 * Source and sender share one quiet line, then come the attachments, then the text. A message that
 * brought only attachments has an empty text and so gets no bubble.
 */
export const ChannelMessageView = ({ message: { source, sender, attachments, text } }: { message: ChannelMessage }) => (
  <>
    <div className="flex items-center gap-1.5 text-quiet text-sm">
      <SendIcon size={13} className="shrink-0" />
      via {channelName(source)}
      {sender && ` · ${sender}`}
    </div>
    {attachments.map((attachment, place) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
      <ChannelAttachmentView key={place} attachment={attachment} />
    ))}
    {text && (
      <Bubble>
        <SaidText>{text}</SaidText>
      </Bubble>
    )}
  </>
)

/**
 * Either sign is enough: a kind of "file" with the type "image/png" is a picture too. Without a
 * mimeType the comparison gives undefined, which becomes false.
 */
const isPicture = ({ kind, mimeType }: ChannelAttachment) =>
  kind === 'image' || kind === 'photo' || (mimeType?.startsWith('image/') ?? false)

const KIND_WORDS: Record<string, string> = { video: 'Video', voice: 'Voice message', audio: 'Voice message' }

const MEGABYTE = 1024 * 1024

/**
 * The text starts with its own separator, because it is glued to the name; a missing or zero size
 * adds nothing. 1536 bytes give " · 2 KB", 100 bytes are lifted to " · 1 KB", and 1572864 bytes
 * give " · 1.5 MB".
 */
function sizeOf({ size }: ChannelAttachment): string {
  if (!size) return ''
  if (size < MEGABYTE) return ` · ${Math.max(1, Math.round(size / 1024))} KB`
  return ` · ${(size / MEGABYTE).toFixed(1)} MB`
}

function ChannelAttachmentView({ attachment }: { attachment: ChannelAttachment }) {
  const { kind, name, path } = attachment
  const picture = isPicture(attachment)
  // The hook has to run on every render, so a missing picture is passed as null instead of
  // skipping the call.
  const read = useImageFile(picture && path ? path : null)
  if (read?.src) return <Picture src={read.src} alt={name} />
  // No answer yet shows the placeholder; an answer without a src falls through to the chip and its
  // tooltip.
  if (picture && path && !read) return <PicturePlaceholder />
  return (
    <AttachmentChip
      kind={picture ? 'image' : 'file'}
      name={`${picture ? 'Picture' : (KIND_WORDS[kind] ?? 'File')} · ${name}${sizeOf(attachment)}`}
      tooltip={picture && path ? 'The picture is kept where the bot runs, not on this computer.' : name}
    />
  )
}
