/*
 * Checks which files the media handlers reach in three situations: the companion works on another
 * computer, in the Cloud, or on the person's own server. Each test builds real settings and a real
 * Execution on a live fixture and mocks the part of Electron's shell that would open a window. The
 * recorded calls then show which paths got through.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { shell } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { noNeighbours } from '../../chat/road.fixture.ts'
import { Execution } from '../../execution/execution.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import type { Services } from '../services.ts'
import { mediaHandlers } from './media.ts'

test('only files of this computer are shown, and a link into a sandbox says what to do', async () => {
  const attic = { deviceId: 'd', name: 'Attic' }
  const { live, settings } = await liveFixture({ stored: { backend: 'cloud', executionComputer: attic } })
  const handlers = mediaHandlers({
    settings,
    road: { execution: new Execution(live, noNeighbours) },
  } as unknown as Services)
  const folder = temporaryFolder()
  const song = join(folder, 'song.mp3')
  writeFileSync(song, 'la')
  const reveal = vi.spyOn(shell, 'showItemInFolder').mockReturnValue()
  onTestFinished(() => reveal.mockRestore())

  // The song does exist here, so the refusal comes from where the companion works and not from a
  // missing file.
  for (const ask of [handlers.readAudioFile, handlers.readImageFile, handlers.revealAudioFile]) {
    await expect(ask(song)).rejects.toThrow('This file belongs to the execution computer (Attic).')
  }
  // Without a chat id the handler takes null, and the complaint is about the chat, not the
  // computer.
  await expect(handlers.openFileLink(song, null)).rejects.toThrow('Open the chat before accessing its files.')

  // The handlers stay the same ones; they read the setting anew at each call.
  settings.updateSettings({ executionComputer: null })
  // The two letters of 'la' are bGE= in base64, and the type follows from .mp3.
  expect(await handlers.readAudioFile(song)).toBe('data:audio/mpeg;base64,bGE=')
  await handlers.revealAudioFile(song)
  await handlers.revealAudioFile(join(folder, 'gone.mp3'))
  // The missing file was neither shown nor refused: its call ended quietly.
  expect(reveal.mock.calls).toEqual([[song]])
  const noSandbox = 'This chat has no confirmed Cloud sandbox. Opening a link must not move it.'
  // The backend is still the Cloud, so the link is tried, and its failure comes back as an answer
  // to show in the chat.
  expect(await handlers.openFileLink('#letta-sandbox-download/a.pdf', null, 'chat')).toEqual({
    opened: false,
    path: '/a.pdf',
    message: `Couldn't download /a.pdf from your agent's Cloud sandbox: ${noSandbox}`,
  })
  // Thrown at once and not as a rejected promise, hence the function around the call.
  expect(() => handlers.openLettaComputer('chat')).toThrow(noSandbox)
})

test('on a server of the person’s own, a link opens only what the application’s tools have here', async () => {
  const vault = temporaryFolder()
  const { live, settings } = await liveFixture({ stored: { backend: 'remote', obsidianVault: vault } })
  const handlers = mediaHandlers({
    settings,
    road: { execution: new Execution(live, noNeighbours) },
  } as unknown as Services)
  const open = vi.spyOn(shell, 'openPath').mockResolvedValue('')
  onTestFinished(() => open.mockRestore())
  // Both files have the same name and content, so the folder alone decides which one opens.
  const [note, other] = [join(vault, 'note.md'), join(temporaryFolder(), 'note.md')]
  for (const file of [note, other]) writeFileSync(file, 'Mine')

  expect(await handlers.openFileLink(note, null, 'chat')).toMatchObject({ opened: true })
  const { opened, message } = await handlers.openFileLink(other, null, 'chat')
  expect([opened, message]).toEqual([false, expect.stringContaining("isn't on this computer")])
  expect(open.mock.calls).toEqual([[note]])
})
