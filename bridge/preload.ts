// What the page can reach of the main process: its named requests and the events, and nothing generic.
import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron'
import type { AppEvent } from './events.ts'
import { EVENT_CHANNEL, type IpcReply, LISTENING_CHANNEL, type RequestFailure, requestChannel } from './reply.ts'

/** The names of the request table, put in by the build: the rules themselves stay out of the page. */
declare const REQUEST_NAMES: readonly string[]

async function ask(name: string, args: unknown[]): Promise<unknown> {
  const reply: IpcReply = await ipcRenderer.invoke(requestChannel(name), ...args)
  if (reply.ok) return reply.value
  const { error: message, outcome, reason } = reply
  // A record: of an Error only the message would reach the page.
  return Promise.reject({ message, outcome, reason } satisfies RequestFailure)
}

function onEvent(listener: (event: AppEvent) => void): () => void {
  const deliver = (_: IpcRendererEvent, event: AppEvent) => listener(event)
  ipcRenderer.on(EVENT_CHANNEL, deliver)
  void ipcRenderer.invoke(LISTENING_CHANNEL)
  return () => {
    ipcRenderer.off(EVENT_CHANNEL, deliver)
  }
}

const requests = Object.fromEntries(REQUEST_NAMES.map(name => [name, (...args: unknown[]) => ask(name, args)]))

contextBridge.exposeInMainWorld('bridge', { ...requests, onEvent, platform: process.platform })
