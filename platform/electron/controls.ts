// What a test decides in place of a person and their desktop. With `ELECTRON_STANDIN_CONTROL` set nothing is opened on the
// desktop: it is noted here, and dialogs are answered from here.
export type Note =
  | { kind: 'url' | 'path' | 'folder'; target: string }
  | { kind: 'notification'; id: number; title: string; body: string; icon?: string }
  | { kind: 'error'; title: string; content: string }
  | {
      kind: 'open dialog' | 'save dialog'
      title?: string
      defaultPath?: string
      properties?: string[]
      filters?: unknown[]
    }
  | { kind: 'page dialog'; type: string; message: string }
  | { kind: 'protocol'; protocol: string }

/** `paths` for a file dialog, `yes` for a question of the page; neither is a dialog that was cancelled. */
export type Answer = { paths?: string[]; yes?: boolean }

export type StorageMode = 'keyring' | 'none' | 'unprotected' | 'refuses' | 'unreadable' | 'throws' | 'desktop'

const notes: Note[] = []
const answers: Answer[] = []

export const controlled = () => Boolean(process.env.ELECTRON_STANDIN_CONTROL)

export const note = (entry: Note) => void notes.push(entry)
export const takeNotes = (): Note[] => notes.splice(0)

export const giveAnswer = (answer: Answer) => void answers.push(answer)
export const takeAnswer = (): Answer | undefined => answers.shift()
