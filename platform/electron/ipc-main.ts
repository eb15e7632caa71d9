// Requests of the page: each channel has one handler, each request one answer.
import type { IpcMain, IpcMainInvokeEvent, WebContents } from 'electron'
import type { Sender } from './chromium/page.ts'

// biome-ignore lint/suspicious/noExplicitAny: as Electron has it
type Handler = (event: IpcMainInvokeEvent, ...args: any[]) => unknown
type Request = { id: number; channel: string; args: unknown[] }

const handlers = new Map<string, Handler>()

export const ipcMain: Pick<IpcMain, 'handle'> = {
  handle(channel, handler) {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  },
}

export async function answer({ id, channel, args }: Request, sender: object, { frame, reply }: Sender): Promise<void> {
  try {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    const event = {
      type: 'frame',
      sender: sender as WebContents,
      // Read at the moment of asking: the frame may have gone elsewhere since.
      get senderFrame() {
        const now = frame()
        return now && { url: now.url }
      },
    }
    reply({ type: 'reply', id, value: await handler(event as IpcMainInvokeEvent, ...args) })
  } catch (error) {
    const text = error instanceof Error ? `${error.name}: ${error.message}` : String(error)
    reply({ type: 'failure', id, message: `Error invoking remote method '${channel}': ${text}` })
  }
}
