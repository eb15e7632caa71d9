/*
 * Edits the base prompt of a companion in one of two ways. If the saved text splits into a
 * personal and a technical part, only the personal part gets a text area; otherwise the whole text
 * can be edited after an extra click. Either way `onChange` receives the complete prompt, and the
 * parent keeps it and passes it back as `value`. Nothing is saved here.
 */
import { useId, useState } from 'react'
import {
  type CompanionPromptParts,
  companionPromptParts,
  replaceCompanionPersonal,
} from '../../../../bridge/companion-prompt.ts'
import { TextArea } from '../../../ui/forms/field.tsx'
import { Note } from '../../../ui/layout/prose.tsx'
import { InlineNotice } from '../../../ui/states/notice.tsx'
import { takeFocus } from '../../../ui/take-focus.ts'
import { TextLink } from '../../../ui/text-link.tsx'
import { LettaDefaultReference } from '../../letta-default-reference.tsx'
import { PromptText } from '../../prompt-text.tsx'

interface SystemPromptFieldProps {
  /** As it is edited, always the whole text. */
  value: string | null
  /**
   * As it is stored; null means that there is no custom prompt, which is not the same as an empty
   * one.
   */
  savedValue: string | null
  disabled: boolean
  onChange: (prompt: string) => void
}

/** What is stored decides whether all of it can be edited or only the personal part. */
export function SystemPromptField(props: SystemPromptFieldProps) {
  const { savedValue } = props
  // The split is made on the saved text and not on `value`, so an unsaved edit can't swap one
  // editor for the other while someone types.
  const parts = savedValue === null ? null : companionPromptParts(savedValue)
  return parts ? <CompanionPrompt {...props} saved={savedValue!} parts={parts} /> : <PlainPrompt {...props} />
}

/**
 * The same props after the split: `saved` is `savedValue` without the null, and `parts` comes from
 * that very text.
 */
interface CompanionPromptProps extends SystemPromptFieldProps {
  saved: string
  parts: CompanionPromptParts
}

/**
 * Each edit is built from `saved` and not from the last `value`, so the technical part is taken
 * from storage again every time. The `!` relies on `saved` being a text that companionPromptParts
 * could split.
 */
function CompanionPrompt({ value, saved, parts, disabled, onChange }: CompanionPromptProps) {
  return (
    <div className="flex flex-col gap-3">
      <p className="text-quiet leading-normal">
        Companion deliberately uses a full custom base. Edit the personal foundation here; persona, human and
        relationship memory stay separate.
      </p>
      <TextArea
        label="System prompt, personal part"
        rows={10}
        disabled={disabled}
        value={editedPersonal(value, parts)}
        onChange={event => onChange(replaceCompanionPersonal(saved, event.target.value)!)}
      />
      <div className="flex flex-col gap-1.5">
        <span className="font-medium">System prompt, technical part (read-only)</span>
        <PromptText label="System prompt, technical part">{parts.technical}</PromptText>
      </div>
      <Note>
        Saving personal edits preserves the stored technical text exactly. Technical upgrades require the separate
        preview, backup and confirmation workflow when offered; they never happen on Save.
      </Note>
    </div>
  )
}

/** The personal part in a prompt whose end is still the stored one. */
function editedPersonal(value: string | null, { personal, separator, divider, technical }: CompanionPromptParts) {
  // Everything from the divider on, which has to match the stored text to the letter.
  const end = divider + technical
  // With null or a different end there is no telling where the personal part stops, so the stored
  // one is shown.
  if (!value?.endsWith(end)) return personal
  // With the separator "\n", the divider "--" and the technical part "T", the value "Hi\n\n--T"
  // leaves "Hi\n\n" here and "Hi\n" in the end. Only one separator is taken off, so a line break
  // typed at the end stays in the text area.
  const before = value.slice(0, -end.length)
  // Where the stored prompt has no separator, a single line break before the divider is treated as
  // one.
  const lineBreak = separator || '\n'
  return before.endsWith(lineBreak) ? before.slice(0, -lineBreak.length) : before
}

/**
 * Null and an empty string get different words, as one means no override and the other an empty
 * override. The text area shows both as empty, and the first edit turns null into a string.
 */
function PlainPrompt({ value, disabled, onChange }: SystemPromptFieldProps) {
  const id = useId()
  // Stays true until the component is removed; there is no way back to the read-only view from
  // here.
  const [isUnlocked, setUnlocked] = useState(false)
  return (
    <section aria-labelledby={id} className="flex flex-col gap-3">
      <div className="flex flex-col gap-1">
        <span id={id} className="font-medium">
          System prompt
        </span>
        <p className="leading-normal">
          {value === null
            ? 'Letta-managed default. No custom override is stored; this does not mean the agent has no instructions.'
            : `Stored custom base${value === '' ? ' (empty)' : ''}.`}
        </p>
        <Note>
          This is the stored base, not the full runtime prompt with compiled memory and tools. Companion keeps its
          personal foundation here; persona, human and relationship memory remain separate.
        </Note>
      </div>
      {value === null && <LettaDefaultReference />}
      {isUnlocked ? (
        <>
          <InlineNotice kind="failure">
            Companion deliberately uses a custom base rather than Letta’s managed default. Advanced edits change the
            stored instructions directly and can affect memory or tools. When a Companion technical update is offered,
            use its reviewed, backed-up upgrade workflow. Custom bases do not receive Letta’s automatic default-prompt
            updates.
          </InlineNotice>
          <TextArea
            ref={takeFocus}
            label="Custom system prompt"
            quietLabel
            rows={14}
            spellCheck={false}
            className="font-mono text-sm"
            disabled={disabled}
            value={value ?? ''}
            onChange={event => onChange(event.target.value)}
          />
        </>
      ) : (
        <>
          {value !== null && <PromptText label="Stored system prompt">{value}</PromptText>}
          <TextLink disabled={disabled} onClick={() => setUnlocked(true)}>
            Edit custom base (advanced)
          </TextLink>
        </>
      )}
    </section>
  )
}
