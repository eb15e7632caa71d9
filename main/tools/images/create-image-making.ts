/*
 * Joins the parts of image making and hands out the tool, the engines' status and the steps for
 * quitting. A tool call goes to the jobs, which decide whether an earlier picture will do, and
 * from there to the generations, which run the program.
 */
import { join } from 'node:path'
import { app, shell } from 'electron'
import type { ImageComputer } from '../../providers/image-setup/image-programs.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { systemClock } from '../../system/clock.ts'
import type { ToolLender } from '../agent-tool.ts'
import { engineStatus } from './engines.ts'
import { Generations } from './generations.ts'
import { ImageJobs } from './image-jobs.ts'
import { createImageTool } from './image-tool.ts'

interface Needs {
  settings: Settings
  imageComputer: ImageComputer
  showNotification(notice: { title: string; body: string }, onClick: () => void): void
}

const personsPictures = () => join(app.getPath('pictures'), 'Tallowmere')

export function createImageMaking(
  { settings, imageComputer: computer, showNotification }: Needs,
  { clock = systemClock, picturesFolder = personsPictures } = {},
) {
  function lateImage(path: string): void {
    const body = 'The chat was interrupted, but the image finished. Click to show it.'
    try {
      showNotification({ title: 'Your image is ready', body }, () => shell.showItemInFolder(path))
    } catch {
      // The picture is saved all the same, and waits for the next call.
    }
  }
  const generations = new Generations({ computer, clock, picturesFolder })
  const jobs = new ImageJobs({ clock, generateImage: order => generations.generateImage(order), lateImage })
  // A function, so that the setting is read at each use: with "off" the next call of `toolsFor`
  // lends nothing.
  const engine = () => settings.getSettings().imageEngine
  const imageTool: ToolLender = {
    toolsFor: ({ isLive }) => (engine() === 'off' ? [] : [createImageTool(jobs, engine, isLive)]),
  }
  // At the quit, `cancel` has to come before `close`: `whenEnded` waits for the queue, and an
  // image that wasn't stopped could hold it up for minutes. After a cancel, each new order fails
  // until `reopen`.
  return {
    imageTool,
    imageEngineStatus: () => engineStatus(computer),
    atQuit: {
      cancel: [() => generations.cancelAll()],
      close: [() => generations.whenEnded()],
      reopen: [() => generations.reopen()],
    },
  }
}
