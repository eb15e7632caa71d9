/*
 * Offers a played release to the running application and follows it from download to installation.
 * The release is a shell script that waits for the application to end and then writes a file,
 * which the test reads.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { playReleases } from '../main/update/releases.fixture.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'

test('an update is found, offered and installed once the application has ended', async () => {
  const releases = await playReleases()
  const application = await Application.start({
    env: {
      ELECTRON_STANDIN_PACKAGED: '1',
      TALLOWMERE_RELEASES_URL: releases.url,
      TALLOWMERE_RELEASES_KEY: releases.key,
    },
  })
  const { page, folder } = application
  const installed = join(folder, 'installed')
  // Strips "--wait-for=" from the first argument, so --wait-for=4321 gives 4321, and loops while
  // that process exists. Only then does it write its second argument.
  releases.publish(
    '99.0.0',
    `#!/bin/sh
while kill -0 "\${1#--wait-for=}"; do sleep 0.05; done
echo "$2" > ${installed}
`,
    'It is calmer.',
  )

  expect(await page.evaluate(() => bridge.checkForUpdates())).toEqual({ status: 'downloading', version: '99.0.0' })
  await page.getByRole('button', { name: "What's new" }).click()
  await page.getByText('It is calmer.').waitFor()
  // Listens before the click, so that a quick exit isn't missed; it resolves to the exit code.
  const ended = new Promise(resolve => application.process.once('exit', resolve))
  await page.getByRole('button', { name: 'Restart to update' }).click()
  expect(await ended).toBe(0)
  await eventually(() => expect(readFileSync(installed, 'utf8')).toBe(`--start=${process.execPath}\n`))
  await application.nothingRuns()
  expect(existsSync(join(application.userData, 'update-install-attempts.json'))).toBe(true)
})
