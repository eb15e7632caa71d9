// Addresses, files and folders opened with the desktop's own programs.
import { execFile, spawn } from 'node:child_process'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Shell } from 'electron'
import { controlled, note } from './controls.ts'
import { findProgram } from './programs.ts'

type Slice = Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder'>

/** A program that is still running after this long has opened what it was given. */
const OPENED_MS = 3_000

/** Opens something with the program that the person chose for it; fails with the reason. */
function open(target: string): Promise<void> {
  if (!findProgram('xdg-open'))
    return Promise.reject(new Error('This computer has no program that opens it (xdg-open).'))
  return new Promise((done, fail) => {
    // What is opened stays open when the application quits.
    const child = spawn('xdg-open', [target], { stdio: 'ignore', detached: true })
    const limit = setTimeout(done, OPENED_MS)
    limit.unref()
    child.unref()
    child.on('error', fail)
    child.on('exit', status => {
      clearTimeout(limit)
      if (status === 0) done()
      else fail(new Error(status === 2 ? `There is no file ${target}.` : `No program opened ${target}.`))
    })
  })
}

export const shell: Slice = {
  async openExternal(url) {
    const { href } = new URL(url)
    if (controlled()) note({ kind: 'url', target: url })
    else await open(href)
  },
  async openPath(path) {
    if (controlled()) note({ kind: 'path', target: path })
    else {
      try {
        await open(resolve(path))
      } catch (error) {
        return (error as Error).message
      }
    }
    return ''
  },
  showItemInFolder(path) {
    if (controlled()) return note({ kind: 'folder', target: path })
    const items = `["${pathToFileURL(path).href}"]`
    const call = [
      'call',
      '--session',
      '--dest=org.freedesktop.FileManager1',
      '--object-path=/org/freedesktop/FileManager1',
    ]
    execFile('gdbus', [...call, '--method=org.freedesktop.FileManager1.ShowItems', items, ''], error => {
      if (error) open(dirname(resolve(path))).catch(() => {})
    })
  },
}
