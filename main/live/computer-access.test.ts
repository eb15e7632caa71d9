/*
 * Sets up `ComputerAccess` with a started cloud, a settings fixture and a temporary home, and
 * judges it by what reaches a mocked listener. The home's `.letta/settings.json` supplies the
 * device id, and the cloud may know a name for it. Since `setCloudLink` gives back no promise, a
 * test either polls for the listener's call or awaits `applyComputerAccess` itself.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { callerOf } from '../../platform/cloud/fixture/caller.ts'
import { connectComputer } from '../../platform/cloud/fixture/computer.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { settingsFixture } from '../settings/fixture/settings.ts'
import type { CloudLink } from './cloud-link.ts'
import { ComputerAccess } from './computer-access.ts'

const DEVICE = 'device-1234'
/**
 * A made-up id differs at each run, so only its shape can be compared.
 */
const OWN = expect.stringMatching(/^tallowmere-[\da-f-]{36}$/)

/**
 * `deviceId` is unknown so that a case can store a number. With `undefined`, `JSON.stringify`
 * leaves the key out, and the application has to fall back on an id of its own.
 */
async function fixture(deviceId: unknown, computerName = '') {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const token = cloud.createApiKey()
  const computer = await connectComputer(cloud, callerOf(cloud, token), DEVICE)
  onTestFinished(computer.end)
  const { settings, folder } = settingsFixture({ reachableComputer: true, computerName })
  mkdirSync(join(folder, '.letta'))
  writeFileSync(join(folder, '.letta', 'settings.json'), JSON.stringify({ deviceId }))
  const setComputerListener = vi.fn()
  const access = new ComputerAccess(settings, setComputerListener, folder)
  const link: CloudLink = { baseUrl: cloud.apiUrl, backend: { env: {} }, token: () => token }
  return { access, settings, link, setComputerListener }
}

// An id counts only as a text of 8 to 80 word characters, colons or hyphens: `devices` has 7, and
// `device/1234` has a slash. The name comes from the settings, trimmed, else from the account,
// else from the host.
test.each([
  ['its own name wins', DEVICE, ' Desk ', { name: 'Desk', deviceId: DEVICE }],
  ['else the account knows it', DEVICE, '', { name: `The ${DEVICE}`, deviceId: DEVICE }],
  ['a device that the account never saw', 'device-5678', '', { name: hostname(), deviceId: 'device-5678' }],
  ['an id that is too short', 'devices', '', { name: hostname(), deviceId: OWN }],
  ['an id that could lead elsewhere', 'device/1234', '', { name: hostname(), deviceId: OWN }],
  ['no text', 12345678, '', { name: hostname(), deviceId: OWN }],
])('this computer is offered under a name: %s', async (_case, deviceId, computerName, identity) => {
  const { access, link, setComputerListener } = await fixture(deviceId, computerName)
  access.setCloudLink(link)
  await eventually(() => expect(setComputerListener).toHaveBeenCalled())
  expect(setComputerListener.mock.calls).toEqual([[link.backend, true, { ...identity, account: 'initial' }]])
})

// The first application still reads the device id when the second one raises the counter from 1 to
// 2 and reports null at once. The first then finds that it is outdated and stays silent; the 200
// ms would let a late call show.
test('taken back while its name is still looked up, it is not offered after all', async () => {
  const { access, settings, link, setComputerListener } = await fixture(DEVICE)
  access.setCloudLink(link)
  settings.updateSettings({ reachableComputer: false })
  await access.applyComputerAccess()
  await new Promise(resolve => setTimeout(resolve, 200))
  expect(setComputerListener.mock.calls).toEqual([[null, false, null]])
})

// Three applications begin, but the second overtakes the one from `setCloudLink`, so two calls are
// expected.
test('an id that the application made itself is kept', async () => {
  const { access, settings, link, setComputerListener } = await fixture(undefined)
  access.setCloudLink(link)
  await access.applyComputerAccess()
  const { deviceId } = JSON.parse(readFileSync(settings.settingsPath(), 'utf8'))
  await access.applyComputerAccess()
  expect(setComputerListener.mock.calls.map(call => call[2].deviceId)).toEqual([deviceId, deviceId])
})
