// What the runtime reports in a conversation, in a line each.
import { useState } from 'react'
import type { QuestionResponse } from '../../store/sending/question-answers.ts'
import { RawText } from '../../ui/disclosure.tsx'
import { DetailsButton } from '../details-button.tsx'
import { AudioPlayer } from '../media/audio-player.tsx'
import { SavedImage } from '../media/chat-picture.tsx'
import type { SkillContent, TaskNotification } from '../runtime-markup.ts'
import { describeTool, makesSpeech } from '../tool-calls/tool-wording.ts'
import { PersonSide } from './person-side.tsx'

/** What the person answered to a companion's questions. */
export const AnswerNote = ({ responses }: { responses: QuestionResponse[] }) => (
  <PersonSide>
    <div className="flex max-w-full flex-col gap-2 rounded-sheet rounded-br-[4px] border border-line px-3.5 py-2.5 leading-normal [overflow-wrap:anywhere]">
      {responses.map(response => (
        <div key={response.toolCallId} className="flex flex-col gap-2">
          {response.status === 'dismissed'
            ? 'You skipped the questions.'
            : response.questions.map(({ question, header }) => (
                <div key={question}>
                  <p className="text-quiet text-sm">{header || question}</p>
                  <div className="whitespace-pre-wrap font-semibold">{response.answers[question]}</div>
                </div>
              ))}
        </div>
      ))}
    </div>
  </PersonSide>
)

/**
 * The content is drawn only while the note is open. Whether it is open is kept here, so a newly
 * mounted note starts folded.
 */
export function SkillNote({ skill: { name, content } }: { skill: SkillContent }) {
  const [open, setOpen] = useState(false)
  return (
    <div>
      <div className="flex items-baseline gap-2 text-quiet text-sm">
        <span className="min-w-0 truncate">Loaded the skill · {name}</span>
        <DetailsButton open={open} onToggle={setOpen} show="Show" hide="Hide" />
      </div>
      {open && <RawText>{content}</RawText>}
    </div>
  )
}

/**
 * Shows how a background task ended, with the picture or audio it saved and its result behind a
 * button. An empty result gets no button, so such a note stays folded.
 */
export function BackgroundNote({ note }: { note: TaskNotification }) {
  const [open, setOpen] = useState(false)
  // Anything but "completed" counts as failed, also the empty status that parseTaskNotifications
  // gives when the block has no status field.
  const failed = note.status !== 'completed'
  // A notification carries the tool's name but not its input, hence the empty object. The name is
  // missing when the summary doesn't begin with "External tool" and a name.
  const label = note.toolName ? describeTool(note.toolName, {}).label : 'A task'
  // For a tool that makes speech the label is left to AudioPlayer; other sound, also that of an
  // unnamed tool, is called "Audio".
  const audioLabel = note.toolName && makesSpeech(note.toolName) ? undefined : 'Audio'
  // Saved media appear only for a completed task. A failed one that still names a file shows that
  // name just in its result text.
  return (
    <div className="flex flex-col items-start gap-2">
      {note.image && !failed && <SavedImage path={note.image} alt={label} />}
      {note.audio && !failed && <AudioPlayer source={{ kind: 'file', value: note.audio }} label={audioLabel} />}
      <div className="flex items-baseline gap-2 text-sm">
        <span className={failed ? 'text-bad' : 'text-quiet'}>
          {failed ? "Didn't finish" : 'Finished'} in the background · {label}
        </span>
        {note.result && <DetailsButton open={open} onToggle={setOpen} />}
      </div>
      {open && (
        <div className="w-full">
          <RawText>{note.result}</RawText>
        </div>
      )}
    </div>
  )
}
