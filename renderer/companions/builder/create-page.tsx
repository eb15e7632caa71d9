/*
 * Offers the last choices before creation: which foundation the prompt has and which model the
 * companion starts with. It keeps no state; a choice goes up as a partial change and comes back in
 * the saved draft. The preset decides whether a reference to the default or the editable personal
 * prompt appears. Below that stand the missing answers or, once there are none, the files that
 * still need text.
 */
import { COMPANION_PERSONAL, COMPANION_TECHNICAL } from '../../../bridge/companion-prompt.ts'
import { Button } from '../../ui/button.tsx'
import { ChoiceList } from '../../ui/forms/choice-list.tsx'
import { TextArea } from '../../ui/forms/field.tsx'
import { Note } from '../../ui/layout/prose.tsx'
import { LettaDefaultReference } from '../letta-default-reference.tsx'
import { PromptText } from '../prompt-text.tsx'
import { StartingModel } from '../starting-model.tsx'
import { filePath, type Preset, type SeedFile } from './memory-seeds.ts'
import { PageHeading } from './page-heading.tsx'
import { type Field, listOfLabels } from './questions.ts'
import type { SavedDraft } from './saved-draft.ts'

/**
 * The value decides what is sent: 'companion' makes companionCreation compose a system prompt from
 * the personal text, while 'letta' sends none.
 */
const FOUNDATIONS: { value: Preset; label: string; detail: string }[] = [
  {
    value: 'letta',
    label: "Letta's default",
    detail: "Keep Letta's standard instructions and use only the core memory you reviewed.",
  },
  {
    value: 'companion',
    label: 'Companion',
    detail:
      'Use the full Companion system prompt: your personal foundation plus Tallowmere’s maintained technical instructions. Your reviewed memory stays separate.',
  },
]

interface CreatePageProps {
  /**
   * Already trimmed, and possibly empty; the texts then speak of "your companion".
   */
  name: string
  saved: SavedDraft
  onChange: (part: Partial<SavedDraft>) => void
  /**
   * From all steps, as the footer's own list is left out on this page.
   */
  missing: Field[]
  /**
   * Files with a blank description or no text besides headings. A relationship file without such
   * text isn't counted.
   */
  unready: SeedFile[]
  onClose: () => void
}

/**
 * Switching to 'letta' takes the personal prompt off the page, but its text stays in the saved
 * draft and is there again on switching back.
 */
export function CreatePage({ name, saved, onChange, missing, unready, onClose }: CreatePageProps) {
  return (
    <>
      <PageHeading title={`Create ${name || 'your companion'}.`}>
        Letta initialises the core memory you reviewed. Choose either its managed default prompt or Tallowmere’s full
        custom Companion prompt.
      </PageHeading>
      <ChoiceList
        label="Companion foundation"
        value={saved.preset}
        options={FOUNDATIONS}
        onChange={preset => onChange({ preset })}
      />
      {saved.preset === 'letta' ? (
        <LettaDefaultReference />
      ) : (
        <PersonalPrompt value={saved.personal} onChange={personal => onChange({ personal })} />
      )}
      <StartingModel
        value={saved.model}
        onChange={model => onChange({ model })}
        placement="top"
        meanwhile={`${name || 'Your companion'} can be created now and get a model afterwards: a ChatGPT or Claude plan, an API key, or a local server like Ollama. Your answers are kept on this computer either way.`}
        onClose={onClose}
      />
      {missing.length > 0 ? (
        <p>Still needed: {listOfLabels(missing)}</p>
      ) : (
        unready.length > 0 && (
          <p>
            Add a little more to {unready.map(file => filePath(file.label)).join(', ')} (a description and some
            content).
          </p>
        )
      )}
    </>
  )
}

/**
 * Serves as both the visible heading and the label of the prompt text, so the two stay the same.
 */
const READ_ONLY = 'How memory, tools and Letta work (read-only)'

/**
 * Only the personal part can be edited; the technical part is shown from its constant. The value
 * is trimmed just for the comparison with the standard wording, and what goes up through onChange
 * keeps its blanks.
 */
function PersonalPrompt({ value, onChange }: { value: string; onChange: (personal: string) => void }) {
  return (
    <div className="flex flex-col gap-3">
      <TextArea
        label="Who they are as an agent (yours to edit)"
        rows={8}
        value={value}
        onChange={event => onChange(event.target.value)}
      />
      {value.trim() !== COMPANION_PERSONAL && (
        <Button small className="self-start" onClick={() => onChange(COMPANION_PERSONAL)}>
          Put back Tallowmere's wording
        </Button>
      )}
      <Note>
        This custom prompt is not automatically upgraded by Letta. Technical updates require review and consent; your
        personal wording is preserved.
      </Note>
      <div className="flex flex-col gap-1.5">
        <span className="font-medium">{READ_ONLY}</span>
        <PromptText label={READ_ONLY}>{COMPANION_TECHNICAL}</PromptText>
      </div>
    </div>
  )
}
