// Error boxes and file dialogs through `zenity`.
import { execFile, spawnSync } from 'node:child_process'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Dialog, FileFilter, OpenDialogOptions, OpenDialogReturnValue, SaveDialogOptions } from 'electron'
import { controlled, note, takePaths } from './controls.ts'
import { applicationName } from './folders.ts'
import { findProgram, hasDisplay } from './programs.ts'

type Slice = Pick<Dialog, 'showErrorBox' | 'showOpenDialog' | 'showSaveDialog'>

/**
 * Asked anew for each dialog, as the display may change while the process runs.
 */
const canShow = () => hasDisplay() && findProgram('zenity') !== undefined

/** A dialog comes with or without the window that it belongs to. */
const optionsOf = <Options>(args: unknown[]) => (args.length > 1 ? args[1] : args[0]) as Options

/** It begins in the person's folder, where nothing else is said. */
const beginning = ({ title, defaultPath = '' }: { title?: string; defaultPath?: string }) => [
  `--title=${title ?? applicationName()}`,
  `--filename=${defaultPath ? resolve(homedir(), defaultPath) : join(homedir(), '/')}`,
]

/**
 * Gives undefined when the person cancels and rejects when no dialog could be shown or `zenity`
 * failed, so callers can tell the two apart.
 */
function choosePath(options: string[]): Promise<string | undefined> {
  if (!canShow())
    return Promise.reject(
      new Error('This computer can show no file dialog: it needs a desktop and the program zenity.'),
    )
  return new Promise((resolve, reject) => {
    // The options go to the program as a list without a shell, so spaces and quotes in titles and
    // paths need no escaping.
    execFile('zenity', ['--file-selection', ...options], (error, output, messages) => {
      // Only the one line end that `zenity` adds is removed: `/tmp/a file` keeps its space, and so
      // would a name that ends in one. Exit status 1 means cancelled.
      if (!error) resolve(output.replace(/\n$/, ''))
      else if (error.code === 1) resolve(undefined)
      else reject(new Error(`The file dialog failed: ${messages.trim() || error.message}`))
    })
  })
}

/**
 * A filter named `Archives` with `zip` and `gz` becomes `--file-filter=Archives | *.zip *.gz`.
 */
const filterArguments = (filters: FileFilter[] = []) =>
  filters.map(
    ({ name, extensions }) => `--file-filter=${name} | ${extensions.map(extension => `*.${extension}`).join(' ')}`,
  )

/**
 * The text also goes to the console when it was only noted or when no box can be shown.
 */
const showErrorBox: Dialog['showErrorBox'] = (title, content) => {
  if (controlled()) note({ kind: 'error', title, content })
  else if (canShow()) {
    // Waits until the box is closed, so a caller may end the process right afterwards.
    // `--no-markup` shows `<` and `&` as they are.
    spawnSync('zenity', ['--error', '--no-markup', `--title=${title}`, `--text=${title}\n\n${content}`], {
      stdio: 'ignore',
    })
    return
  }
  console.error(`${title}\n${content}`)
}

async function showOpenDialog(...args: unknown[]): Promise<OpenDialogReturnValue> {
  const { title, defaultPath, properties, filters } = optionsOf<OpenDialogOptions>(args)
  if (controlled()) {
    note({ kind: 'open dialog', title, defaultPath, properties, filters })
    // Each dialog uses up one queued answer, and an empty one means cancelled.
    const filePaths = takePaths()
    return { canceled: filePaths.length === 0, filePaths }
  }
  const path = await choosePath([
    ...beginning({ title, defaultPath }),
    ...(properties?.includes('openDirectory') ? ['--directory'] : []),
    ...filterArguments(filters),
  ])
  return { canceled: path === undefined, filePaths: path === undefined ? [] : [path] }
}

async function showSaveDialog(...args: unknown[]): Promise<{ canceled: boolean; filePath: string }> {
  const { title, defaultPath, filters } = optionsOf<SaveDialogOptions>(args)
  if (controlled()) {
    note({ kind: 'save dialog', title, defaultPath, filters })
    // A save dialog has one target, so further paths in the same answer are dropped.
    const path = takePaths()[0]
    return { canceled: path === undefined, filePath: path ?? '' }
  }
  const path = await choosePath([
    '--save',
    '--confirm-overwrite',
    ...beginning({ title, defaultPath }),
    ...filterArguments(filters),
  ])
  // Callers should go by `canceled`, as `filePath` is a string in either case.
  return { canceled: path === undefined, filePath: path ?? '' }
}

export const dialog: Slice = { showErrorBox, showOpenDialog, showSaveDialog }
