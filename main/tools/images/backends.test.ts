/*
 * Plays one scenario for two kinds of companion that live elsewhere: a message makes the companion
 * call the image tool, and the picture must then exist on this computer's disk. The image program
 * is a played one, so no real picture is made.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { TestServer } from '../../../platform/letta-runtime/server.fixture.ts'
import { cloudRoad, withRoad } from '../../chat/road.fixture.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import { playedComputer } from '../../providers/image-setup/fixture/played-programs.ts'
import { createImageMaking } from './create-image-making.ts'

/**
 * The server starts first, because its address and token go into the stored settings.
 */
async function serverRoad() {
  const { url, token } = await TestServer.start()
  return withRoad(await liveFixture({ stored: { backend: 'remote', serverUrl: url, serverToken: `raw:${token}` } }))
}

test.each([
  ['Ruror Oviva', cloudRoad],
  ['a server', serverRoad],
])('a companion that lives on %s has its picture made on this computer', async (_place, open) => {
  const { road, settings, say, shown, newCompanion } = await open()
  const { computer: imageComputer, home, installGrok, signInGrok } = await playedComputer()
  installGrok()
  signInGrok()
  settings.updateSettings({ imageEngine: 'grok', permissionMode: 'unrestricted' })
  const needs = { settings, imageComputer, showNotification: () => {} }
  // Lent before the message that calls it. The pictures folder lies in the played home, so the
  // test leaves nothing among the person's own pictures.
  road.toolLenders.push(createImageMaking(needs, { picturesFolder: () => join(home, 'Pictures') }).imageTool)
  const agentId = await newCompanion()
  await say(agentId, '!call generate_image {"prompt":"A fox"}\n!say Here.')
  const call = shown(mainChatId(agentId)).find(row => row.kind === 'tool_call')
  // What remains without the prefix is the path. An error's text would name no existing file, so a
  // failed call fails here too.
  expect(existsSync(call!.result!.content.replace('Image saved as: ', ''))).toBe(true)
})
