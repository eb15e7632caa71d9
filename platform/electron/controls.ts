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
  | { kind: 'question'; message: string }
  | { kind: 'protocol'; protocol: string }

export type StorageMode = 'keyring' | 'none' | 'unprotected' | 'refuses' | 'unreadable' | 'throws' | 'desktop'

const notes: Note[] = []
/** The paths for the next file dialogs; none when it is cancelled. */
const answers: string[][] = []

export const controlled = () => Boolean(process.env.ELECTRON_STANDIN_CONTROL)

export const note = (entry: Note) => void notes.push(entry)
export const takeNotes = (): Note[] => notes.splice(0)

export const answerDialog = (paths: string[]) => void answers.push(paths)
export const takePaths = (): string[] => answers.shift() ?? []
