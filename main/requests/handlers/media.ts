/*
 * Gives the window images, sounds, links and GIFs. Reading or revealing a file requires that the
 * companion's execution target allows access to this computer's files. Links have their own check
 * by chat, and may lead into a Cloud sandbox or, on the person's own server, into a few folders
 * here.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { app, shell } from 'electron'
import type { Handlers } from '../../../bridge/request.ts'
import type { mediaRequests } from '../../../bridge/requests/media.ts'
import { assertConversationDesktopAccess } from '../../execution/desktop-access.ts'
import { sandboxLinkAccess } from '../../execution/sandbox-links.ts'
import { checkLocalPath, resolveWithoutNetwork } from '../../system/local-path.ts'
import { openFileLink } from '../../tools/file-links.ts'
import { fetchGif, listGifs } from '../../tools/gif-service.ts'
import { readAudioFile, readImageFile } from '../../tools/local-media.ts'
import { requireDesktopFileAccess } from '../serve.ts'
import type { Services } from '../services.ts'

export const mediaHandlers = ({ settings, road: { execution } }: Services) => {
  // Asks for the target at each call, so a changed execution computer counts from the next request
  // on.
  const requireFilesHere = () => requireDesktopFileAccess(execution.states.executionTarget())
  /** What Tallowmere's own tools save and read on this computer, wherever the companion works. */
  const toolFolders = () =>
    [
      join(app.getPath('pictures'), 'Tallowmere'),
      join(app.getPath('music'), 'Tallowmere'),
      settings.getSettings().obsidianVault,
    ].filter(Boolean)
  return {
    async readImageFile(path) {
      requireFilesHere()
      return readImageFile(path)
    },

    async readAudioFile(path) {
      requireFilesHere()
      return readAudioFile(path)
    },

    async revealAudioFile(path) {
      requireFilesHere()
      const full = await checkLocalPath(path)
      // Existence is tested on the resolved path, but the folder window gets the checked one. A
      // file that is gone does nothing.
      if (existsSync(await resolveWithoutNetwork(full))) shell.showItemInFolder(full)
    },

    async openFileLink(href, workingFolder, chatId = null) {
      assertConversationDesktopAccess(execution, chatId)
      // Takes both a chat and the Cloud backend. A link opened outside a chat has no sandbox to
      // reach, even there.
      const hasSandbox = chatId !== null && settings.getSettings().backend === 'cloud'
      // An undefined onlyIn sets no limit to folders. On an own server the list holds the two
      // Tallowmere folders, and the vault as a third if one is set.
      return openFileLink(href, workingFolder, {
        reachSandbox: hasSandbox ? () => sandboxLinkAccess(execution, chatId) : undefined,
        onlyIn: settings.isOnOwnServer() ? toolFolders() : undefined,
      })
    },

    openLettaComputer: chatId => sandboxLinkAccess(execution, chatId),

    // The filter and the customer id are added here, so the window sends no more than the query.
    listGifs: query => listGifs(query, settings.getSettings().gifFilter, settings.gifCustomerId()),
    fetchGif,
  } satisfies Handlers<typeof mediaRequests>
}
