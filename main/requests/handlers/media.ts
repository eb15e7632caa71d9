import { existsSync } from 'node:fs'
import { shell } from 'electron'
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
  const requireFilesHere = () => requireDesktopFileAccess(execution.states.executionTarget())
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
      if (existsSync(await resolveWithoutNetwork(full))) shell.showItemInFolder(full)
    },

    async openFileLink(href, workingFolder, chatId = null) {
      assertConversationDesktopAccess(execution, chatId)
      const hasSandbox = chatId !== null && settings.getSettings().backend === 'cloud'
      return openFileLink(href, workingFolder, hasSandbox ? () => sandboxLinkAccess(execution, chatId) : undefined)
    },

    openLettaComputer: chatId => sandboxLinkAccess(execution, chatId),

    listGifs: query => listGifs(query, settings.getSettings().gifFilter, settings.gifCustomerId()),
    fetchGif,
  } satisfies Handlers<typeof mediaRequests>
}
