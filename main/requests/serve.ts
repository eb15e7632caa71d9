// The main side of the bridge: who may ask, what is asked, and how the answer goes back.
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { app, BrowserWindow, ipcMain } from 'electron'
import { describeError } from '../../bridge/describe-error.ts'
import type { AppEvent } from '../../bridge/events.ts'
import type { Looks } from '../../bridge/records/agents.ts'
import type { ExecutionComputer } from '../../bridge/records/settings.ts'
import { Refusal } from '../../bridge/refusal.ts'
import { EVENT_CHANNEL, type IpcReply, requestChannel } from '../../bridge/reply.ts'
import type { Handlers } from '../../bridge/request.ts'
import type { RequestName, requestSchemas } from '../../bridge/requests/index.ts'
import { DISK_FULL, isDiskFull } from '../../ground/error-code.ts'

export interface ServeNeeds {
  /** Runs a change while no recovery copy is being made, and holds recovery back meanwhile. */
  withRecoveryMutation<Result>(run: () => Promise<Result>): Promise<Result>
  /** Puts a failure of the follow-ups' database into words; any other failure comes back unchanged. */
  describeStorageFailure(failure: unknown, operation: string): unknown
}

/** How a failure of the follow-ups' database names what was asked. */
const intentionsStorageOperations: Partial<Record<RequestName, string>> = {
  getFollowups: 'load intentions',
  saveFollowupPolicy: 'save intentions settings',
  createFollowup: 'create intention',
  updateFollowup: 'update intention',
  changeFollowup: 'change intention state',
  scanFollowups: 'scan intentions',
}

type Rules = typeof import('../../bridge/parse-request.ts')

/** Serves every request of the window. */
export function registerIpc(handlers: Handlers<typeof requestSchemas>, needs: ServeNeeds): void {
  // Making the rules of all requests takes a while: it happens once the window is on its way.
  const rules = import('../../bridge/parse-request.ts')
  function listen(name: RequestName) {
    ipcMain.handle(requestChannel(name), async (event, ...args): Promise<IpcReply> => {
      let hasBegun = false
      const began = () => {
        hasBegun = true
      }
      try {
        validateEventFrame(event.senderFrame)
        return { ok: true, value: await serve(await rules, name, args, began) }
      } catch (failure) {
        const error = describeError(inStorageWords(needs, name, failure))
        const { outcome, reason } = failure instanceof Refusal ? failure : {}
        return { ok: false, error, outcome: hasBegun ? (outcome ?? 'unknown') : 'not-done', reason }
      }
    })
  }

  function serve(
    { isRequestName, parseRequestArgs, isReadOnly }: Rules,
    name: string,
    args: unknown[],
    began: () => void,
  ) {
    if (!isRequestName(name)) throw new Error('Unknown request.')
    const handler = handlers[name] as (...values: unknown[]) => unknown
    const values: readonly unknown[] = parseRequestArgs(name, args)
    const changes = !isReadOnly(name)
    const run = async () => {
      if (changes) began()
      return handler(...values)
    }
    const isFree = !changes || [outsideTheLock, waitForTheBrowser, askedByTheWindowItself].some(free => free.has(name))
    return isFree ? run() : needs.withRecoveryMutation(run)
  }

  for (const name of Object.keys(handlers)) listen(name as RequestName)
}

function inStorageWords({ describeStorageFailure }: ServeNeeds, name: RequestName, failure: unknown): unknown {
  const operation = intentionsStorageOperations[name]
  if (operation) return describeStorageFailure(failure, operation)
  return isDiskFull(failure) ? DISK_FULL : failure
}

/** These take the recovery side of the lock themselves, or help work to its end, for which a recovery may be waiting. */
const outsideTheLock: ReadonlySet<RequestName> = new Set<RequestName>([
  'restoreBackupCopy',
  'previewRecoveryHandover',
  'confirmRecoveryHandover',
  'resumeRecoveryHandover',
  'rollbackRecoveryHandover',
  'confirmManualRecoveryCopy',
  'stopTurn',
  'respondApproval',
  'cancelProviderSignIn',
  'cancelLettaSignIn',
  'cancelImageSetup',
])

/**
 * These wait for the person in their browser, who may never come back. They look for a recovery themselves before they
 * change something.
 */
const waitForTheBrowser: ReadonlySet<RequestName> = new Set<RequestName>(['signInWithLetta', 'signInConnector'])

/**
 * The window asks these by itself at each start and for each chat, and they may wait long for the runtime or the
 * gateway. They change no companion: counted as changes, they would turn down a rollback right after a start.
 */
const askedByTheWindowItself: ReadonlySet<RequestName> = new Set<RequestName>([
  'getChatPreferences',
  'listHistory',
  'getFollowups',
  'getConversationExecution',
  'listChatCommands',
  'listChatHelpers',
  'keepUnsentWords',
])

/** Refuses whoever isn't the application's own page. */
function validateEventFrame(frame: { url: string } | null): void {
  if (!isAppUrl(addressOf(frame))) throw new Error('Blocked IPC from an untrusted frame.')
}

/** A frame that has gone may fail when it is asked. */
function addressOf(frame: { url: string } | null): string {
  try {
    return frame?.url ?? ''
  } catch {
    return ''
  }
}

export function isAppUrl(url: string): boolean {
  const development = devUrl()
  if (development && URL.parse(url)?.origin === new URL(development).origin) return true
  return namesFile(url, getUIPath())
}

/** Paths are compared, since one file has many addresses: Node escapes "~", "[" and "%" in them, Electron doesn't. */
export function namesFile(url: string, path: string, platform = process.platform): boolean {
  const windows = platform === 'win32'
  try {
    const named = fileURLToPath(url.replace(/%(?![0-9a-f]{2})/gi, '%25'), { windows })
    return windows ? named.toLowerCase() === path.toLowerCase() : named === path
  } catch {
    return false
  }
}

/** The development server's page, when the application was started beside one. */
export function devUrl(): string | undefined {
  const url = process.env.ELECTRON_RENDERER_URL
  return !app.isPackaged && url && /^https?:/.test(url) && URL.canParse(url) ? url : undefined
}

/** The main process is built into one folder, beside the page's. */
export function getUIPath(): string {
  return join(import.meta.dirname, '../renderer/index.html')
}

/** Tells every open window; a window that opens later doesn't hear of it. */
export function broadcast(event: AppEvent): void {
  for (const window of BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed()) window.webContents.send(EVENT_CHANNEL, event)
  }
}

export function looksChanged(looks: Looks): Looks {
  broadcast({ type: 'looks.changed', looks })
  return looks
}

/** Refuses a preview of a local file while turns run on another computer. */
export function requireDesktopFileAccess(executionTarget: ExecutionComputer | null): void {
  if (!executionTarget) return
  throw new Error(
    `This file belongs to the execution computer (${executionTarget.name}). Remote file previews aren't available here yet.`,
  )
}
