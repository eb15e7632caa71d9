/*
 * Describes this computer from Node's values and the app's data folder, and builds the ImageSetup
 * on it with the system clock. The caller gets both, and the calls for quitting: cancel stops the
 * work, close waits for its end.
 */
import { homedir } from 'node:os'
import { systemClock } from '../../system/clock.ts'
import { userDataPath } from '../../system/user-data.ts'
import { type ImageComputer, SYSTEM_PACKAGE_FOLDERS } from './image-programs.ts'
import { ImageSetup } from './image-setup.ts'

export function createImageSetup() {
  const imageComputer: ImageComputer = {
    home: homedir(),
    env: process.env,
    platform: process.platform,
    arch: process.arch,
    packageFolders: SYSTEM_PACKAGE_FOLDERS,
    managedCodexRoot: userDataPath('codex'),
  }
  const imageSetup = new ImageSetup(imageComputer, systemClock)
  return {
    imageComputer,
    imageSetup,
    atQuit: {
      cancel: [() => imageSetup.cancelAllImageSetup()],
      close: [() => imageSetup.whenEnded()],
      reopen: [() => imageSetup.reopen()],
    },
  }
}
