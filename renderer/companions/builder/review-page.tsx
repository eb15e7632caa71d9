/*
 * Shows the memory files in tabs, where their description and text can be changed. Edits are kept
 * apart from the text made from the answers: typing updates the edits, the parent lays them over
 * the generated files, and the result comes back in the files.
 */
import { Button } from '../../ui/button.tsx'
import { Field, TextArea } from '../../ui/forms/field.tsx'
import { Tabs } from '../../ui/layout/tabs.tsx'
import { fileIsReady, filePath, type SeedEdits, type SeedFile } from './memory-seeds.ts'
import { PageHeading } from './page-heading.tsx'

interface ReviewPageProps {
  /** With the person's edits. */
  files: SeedFile[]
  /**
   * Needed beside the files, since a merged file doesn't show whether its text was edited.
   */
  edits: SeedEdits
  /**
   * Takes the edits of all files, not just the changed one.
   */
  onEdit: (edits: SeedEdits) => void
  /** The label of the file that is shown. */
  shown: string
  onShow: (label: string) => void
}

/**
 * companionFiles drops empty files before it applies edits, so a file whose text is cleared here
 * loses its tick but keeps its tab.
 */
export const ReviewPage = ({ files, edits, onEdit, shown, onShow }: ReviewPageProps) => (
  <>
    <PageHeading title="Review the memory files.">
      These are core memory seeds. Letta chooses their storage paths for its memory format; the names below are labels,
      not fixed paths. Edit anything; they can also be changed later in Memory.
    </PageHeading>
    <Tabs
      label="Memory files"
      value={shown}
      onChange={onShow}
      tabs={files.map(file => ({
        id: file.label,
        label: `${fileIsReady(file) ? '✓ ' : ''}${filePath(file.label)}`,
        panel: (
          <SeedEditor
            file={file}
            edit={edits[file.label] ?? {}}
            onEdit={edit => onEdit({ ...edits, [file.label]: edit })}
          />
        ),
      }))}
    />
  </>
)

interface SeedEditorProps {
  file: SeedFile
  edit: SeedEdits[string]
  onEdit: (edit: SeedEdits[string]) => void
}

function SeedEditor({ file, edit, onEdit }: SeedEditorProps) {
  // What remains without the text is what rebuilding hands back, so an edited description survives
  // it. An emptied text is still an edit, which is why the check below is against undefined.
  const { value: editedText, ...otherEdits } = edit
  return (
    <div className="flex flex-col gap-4">
      <Field
        label="Description: when the agent should use this file"
        value={file.description}
        onChange={event => onEdit({ ...edit, description: event.target.value })}
      />
      <TextArea
        label={`Text of ${filePath(file.label)}`}
        quietLabel
        rows={12}
        spellCheck={false}
        style={{ fontFamily: 'var(--font-mono)' }}
        value={file.value}
        onChange={event => onEdit({ ...edit, value: event.target.value })}
      />
      {editedText !== undefined && (
        <div className="flex items-center gap-3 text-quiet">
          <p>Edited by you, so changing your answers won't overwrite it.</p>
          <Button small onClick={() => onEdit(otherEdits)}>
            Rebuild it from your answers
          </Button>
        </div>
      )}
    </div>
  )
}
