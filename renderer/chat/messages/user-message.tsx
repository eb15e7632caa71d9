// A row of the person's side isn't always theirs: the runtime, the channels and the application itself speak there too.
import { isGifAddress } from '../../../bridge/chat/gif-address.ts'
import { GIF_FRAMES_NAME, parseUserText } from '../../../bridge/chat/message-markup.ts'
import type { ShownUserRow } from '../../store/rows/rows.ts'
import { parseAskUserQuestionNotif } from '../../store/sending/question-answers.ts'
import { Disclosure, RawText } from '../../ui/disclosure.tsx'
import { Avatar } from '../../ui/pictures/avatar.tsx'
import { Picture } from '../media/chat-picture.tsx'
import {
  isSystemAlert,
  parseChannelMessages,
  parseSkillContent,
  parseTaskNotifications,
  quotesNotifications,
} from '../runtime-markup.ts'
import { ChannelMessageView } from './channel-message.tsx'
import { useTranscriptLook } from './message-look.ts'
import { AttachmentChip, Bubble, PersonSide, SaidText } from './person-side.tsx'
import { AnswerNote, BackgroundNote, SkillNote } from './runtime-notes.tsx'

/**
 * Finds out who is speaking in this row and picks the view for it. The first match wins, so the
 * order of the checks matters; what matches none of them is drawn as the person's own message.
 */
export function UserMessage({ row }: { row: ShownUserRow }) {
  const { text } = row
  // The row's source is asked before its text, so a follow-up that happens to contain markup is
  // still shown as the controller's.
  if (row.source === 'controller')
    return (
      <Disclosure summary="Automatic follow-up · app controller, not you" className="ml-auto w-fit max-w-[78%]">
        {() => <p className="mt-1 whitespace-pre-wrap text-quiet leading-normal [overflow-wrap:anywhere]">{text}</p>}
      </Disclosure>
    )
  // This holds only when the whole trimmed text is a single alert; an alert quoted among other
  // words goes on to the checks below.
  if (isSystemAlert(text))
    return (
      <Disclosure summary="Legacy control text · origin unverified" className="ml-auto w-fit max-w-[78%]">
        {() => <RawText>{text}</RawText>}
      </Disclosure>
    )
  const skill = parseSkillContent(text)
  // What stands after the skill goes through all the checks again as a row of its own, with the
  // other fields of the row kept. Each round cuts off one skill block, so the recursion ends.
  if (skill)
    return (
      <div className="flex flex-col gap-3">
        <SkillNote skill={skill} />
        {skill.rest && <UserMessage row={{ ...row, text: skill.rest }} />}
      </div>
    )
  // This must come before the parsers below: they return only the blocks, and the person's
  // question around them would vanish. "What does this mean?" followed by a task notification is
  // therefore drawn as an own message.
  if (quotesNotifications(row)) return <OwnMessage row={row} />
  const answers = parseAskUserQuestionNotif(text)
  if (answers.length > 0) return <AnswerNote responses={answers} />
  const tasks = parseTaskNotifications(text)
  if (tasks.length > 0)
    return (
      <div className="flex flex-col gap-3">
        {tasks.map((note, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
          <BackgroundNote key={place} note={note} />
        ))}
      </div>
    )
  const messages = parseChannelMessages(text)
  if (messages.length > 0)
    return (
      <PersonSide>
        {messages.map((message, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
          <ChannelMessageView key={place} message={message} />
        ))}
      </PersonSide>
    )
  return <OwnMessage row={row} />
}

/**
 * Puts together what the text names and what the row carries: GIFs first, then pictures with data,
 * then a bubble with the words and the chips. The bubble is left out when it would hold neither.
 */
function OwnMessage({ row }: { row: ShownUserRow }) {
  const { personPicture } = useTranscriptLook()
  const { text, files, images, gifs } = parseUserText(row.text)
  // The image called GIF_FRAMES_NAME is hidden only if the message has a GIF; otherwise it is
  // treated like any other image.
  const forPerson = (name: string) => gifs.length === 0 || name !== GIF_FRAMES_NAME
  const shown = (row.images ?? []).filter(({ name }) => forPerson(name))
  // Images named in the text whose data the row doesn't carry. With a.png and b.png named and data
  // only for a.png, a.png is drawn and b.png becomes a chip.
  const named = images.filter(name => forPerson(name) && !shown.some(image => image.name === name))
  // A GIF whose address fails isGifAddress is never loaded; only its title is shown, as a chip.
  const chips = [
    ...files.map(({ name }) => ({ name, kind: 'file' as const })),
    ...named.map(name => ({ name, kind: 'image' as const })),
    // Whoever wrote the tag may name any address.
    ...gifs.filter(({ url }) => !isGifAddress(url)).map(({ title }) => ({ name: title, kind: 'image' as const })),
  ]
  return (
    <div className="flex items-end justify-end gap-3">
      <PersonSide>
        {gifs
          .filter(({ url }) => isGifAddress(url))
          .map(({ title, url }, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
            <Picture key={place} lazy src={url} alt={title} />
          ))}
        {shown.length > 0 && (
          <div className="flex flex-wrap justify-end gap-2">
            {shown.map(({ name, mediaType, data }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
              <Picture key={place} src={`data:${mediaType};base64,${data}`} alt={name} />
            ))}
          </div>
        )}
        {(text || chips.length > 0) && (
          <Bubble>
            {text && <SaidText>{text}</SaidText>}
            {chips.length > 0 && (
              <div className={`flex flex-wrap gap-2 ${text ? 'mt-2' : ''}`}>
                {chips.map((chip, place) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
                  <AttachmentChip key={place} {...chip} />
                ))}
              </div>
            )}
          </Bubble>
        )}
      </PersonSide>
      {personPicture && <Avatar name="You" src={personPicture} px={28} />}
    </div>
  )
}
