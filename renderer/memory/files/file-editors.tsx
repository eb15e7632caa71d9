/*
 * Draws the text editors for an existing memory file and for a new one. Neither holds any state:
 * each change passes a full copy of `mode` with one field replaced to `onChange`, and the new text
 * shows only once the owner passes that copy back in.
 */
import { Field } from '../../ui/forms/field.tsx'
import { takeFocus } from '../../ui/take-focus.ts'
import type { EditMode, NewMode } from './file-mode.ts'
import { isIndexFile, newFilePath } from './memory-paths.ts'

interface EditorProps<Mode> {
  mode: Mode
  readOnly: boolean
  onChange(mode: Mode): void
}

const TEXT = 'resize-none font-mono text-sm leading-relaxed outline-none placeholder:text-hint'

/**
 * Changes only the draft and leaves `mode.target` as it is. `readOnly` still lets the text be
 * focused, selected and copied, which `disabled` would not.
 */
export const EditBox = ({ mode, readOnly, onChange }: EditorProps<EditMode>) => (
  <textarea
    ref={takeFocus}
    aria-label={`Text of ${mode.target.file.path}`}
    spellCheck={false}
    readOnly={readOnly}
    value={mode.draft}
    onChange={({ target }) => onChange({ ...mode, draft: target.value })}
    className={`${TEXT} min-h-0 flex-1 bg-card p-5`}
  />
)

/**
 * The path is judged anew on each key, in the form `newFilePath` gives it. Once it names an index
 * file the description field goes away, but what was typed there stays in `mode` and shows again
 * when the path changes back.
 */
export const NewFileForm = ({ mode, readOnly, onChange }: EditorProps<NewMode>) => (
  <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-5">
    <Field
      ref={takeFocus}
      code
      label="File path"
      placeholder="project-notes.md"
      hint="A file in a new folder needs that folder to have its own MEMORY.md index."
      readOnly={readOnly}
      value={mode.path}
      onChange={({ target }) => onChange({ ...mode, path: target.value })}
    />
    {!isIndexFile(newFilePath(mode.path)) && (
      <Field
        label="Description (required)"
        placeholder="One line that tells the agent when to read this file"
        readOnly={readOnly}
        value={mode.description}
        onChange={({ target }) => onChange({ ...mode, description: target.value })}
      />
    )}
    <textarea
      aria-label="Text of the new file"
      placeholder="What should the agent remember?"
      readOnly={readOnly}
      value={mode.draft}
      onChange={({ target }) => onChange({ ...mode, draft: target.value })}
      className={`${TEXT} min-h-32 flex-1 rounded-control border border-line-strong bg-card p-3 hover:border-line-hover focus:border-accent`}
    />
  </div>
)
