// One running application for each user-data folder. The lock is the system's own on a database file, so it ends with its
// holder, however that ends; a socket beside it carries a later start's arguments to the holder.
import { mkdirSync, openSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type Desktop, desktopHere } from './desktop.ts'
import { userDataFolder } from './folders.ts'

export type SecondStart = { argv: string[]; workingDirectory: string; desktop: Desktop }

const HAND_OVER_MS = 5_000
/** A little longer than the application gives itself to quit. */
const QUIT_LIMIT_MS = 15_000
let held: DatabaseSync | undefined
/** Second starts that came before the application wanted to hear of them. */
const early: SecondStart[] = []
let heard: Listener = async start => {
  early.push(start)
  return 'taken'
}

/** The answer "later": this process ends, and the other start opens the application itself after that. */
type Listener = (start: SecondStart) => Promise<'taken' | 'later'>

/** The socket's path by way of the open folder: a long path would be more than a socket's address holds. */
const socketIn = (folder: string) => `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`

/** `listener` hears of every later start, from when this process has had the lock. */
export function hearSecondStarts(listener: Listener): void {
  heard = listener
  for (const start of early.splice(0)) void listener(start)
}

function openLock(): DatabaseSync | undefined {
  const lock = new DatabaseSync(join(userDataFolder(), 'instance.lock'))
  try {
    // Without a journal it can be taken on a full disk as well.
    lock.exec('PRAGMA journal_mode = MEMORY; PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
    return lock
  } catch {
    lock.close()
  }
}

function isLockFree(): boolean {
  const lock = openLock()
  lock?.close()
  return lock !== undefined
}

/** Gives whether this process holds the lock now. */
export function takeInstanceLock(): boolean {
  if (held) return true
  const folder = userDataFolder()
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  held = openLock()
  if (!held) return false
  const path = socketIn(folder)
  rmSync(path, { force: true })
  const server = createServer({ allowHalfOpen: true }, socket => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', chunk => {
      text += chunk
    })
    socket.on('end', async () => {
      socket.write('taken')
      try {
        const answer = await heard(JSON.parse(text) as SecondStart)
        // The connection then ends with this process, which is what the other one waits for.
        if (answer === 'later') return void socket.write(answer)
      } catch (error) {
        console.error('A second start could not be read:', error)
      }
      socket.end()
    })
  })
  server.on('error', error => console.error('Second starts will not be heard:', error))
  server.listen(path)
  server.unref()
  return true
}

/**
 * Sends this start's arguments to the holder; completes when it has them, or when it doesn't answer in time. Gives whether
 * the holder has ended instead, and this start may try again.
 */
export function handOver(): Promise<boolean> {
  const start: SecondStart = { argv: process.argv, workingDirectory: process.cwd(), desktop: desktopHere() }
  const until = Date.now() + HAND_OVER_MS
  const path = socketIn(userDataFolder())
  return new Promise(resolve => {
    const attempt = () => {
      const socket = connect(path)
      let answer = ''
      socket.setTimeout(HAND_OVER_MS, () => socket.destroy())
      socket.on('connect', () => socket.end(JSON.stringify(start)))
      socket.on('data', chunk => {
        answer += chunk
        if (answer.endsWith('later')) socket.setTimeout(QUIT_LIMIT_MS)
      })
      socket.on('error', () => {})
      socket.on('close', () => {
        if (answer) resolve(answer.endsWith('later'))
        else if (isLockFree()) resolve(true)
        else if (Date.now() > until) resolve(false)
        // The holder may have only just taken the lock.
        else setTimeout(attempt, 50)
      })
    }
    attempt()
  })
}
