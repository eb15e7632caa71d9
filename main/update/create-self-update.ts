/*
 * Builds the updating part of the application from the running version, the user data folder and
 * Electron's `app`. The Updater checks, downloads and starts installers; the SelfUpdate around it
 * decides when to look and what to offer. Nothing is looked for until the caller uses `updates`,
 * whose `initUpdater` starts the regular checks.
 */
import { app } from 'electron'
import type { AppEvent } from '../../bridge/events.ts'
import { requiredBuildValue } from '../settings/build-values.ts'
import { systemClock } from '../system/clock.ts'
import { userDataPath } from '../system/user-data.ts'
import { InstallAttempts } from './install-attempts.ts'
import { SelfUpdate } from './self-update.ts'
import { Updater } from './updater.ts'

/** `program` starts the installed release. */
export function createSelfUpdate(emit: (event: AppEvent) => void, program: string) {
  const version = app.getVersion()
  const updater = new Updater({
    version,
    folder: userDataPath('updates'),
    // Read at each check and not here, so that a missing build value fails that check and not the
    // start.
    releasesUrl: () => requiredBuildValue('releasesUrl', 'where its releases are published'),
    releasesKey: () => requiredBuildValue('releasesKey', 'who signs its releases'),
    program,
    quit: () => app.quit(),
  })
  const updates = new SelfUpdate({
    updater,
    attempts: new InstallAttempts(userDataPath('update-install-attempts.json')),
    emit,
    clock: systemClock,
    version,
    packaged: app.isPackaged,
  })
  return { updates }
}
