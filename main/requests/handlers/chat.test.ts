/*
 * Runs the export handler on a backend fixture with the system's save dialog mocked. At first the
 * dialog is cancelled each time, so that the options it was given can be read without writing a
 * file. After that it answers with real paths, and the test looks at what is left on disk.
 */
import { linkSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { dialog } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { backendFixture } from '../../companions/backend.fixture.ts'
import type { Services } from '../services.ts'
import { chatHandlers } from './chat.ts'

test('a chat is exported to the file that the person chooses, under a name that any system takes', async () => {
  const { live, folder, newCompanion, newChat } = await backendFixture()
  const chooseFile = vi.spyOn(dialog, 'showSaveDialog')
  onTestFinished(() => chooseFile.mockRestore())
  const { exportConversation } = chatHandlers({ live } as Services)
  const chatId = await newChat(await newCompanion())
  const suggestedFor = async (title: string) => {
    live.conversations.set(chatId, { id: chatId, title } as never)
    chooseFile.mockResolvedValueOnce({ canceled: true, filePath: '' })
    expect(await exportConversation(chatId)).toBeNull()
    return (chooseFile.mock.lastCall as unknown[]).at(-1)
  }
  expect(await suggestedFor('a/b:c')).toEqual({
    title: 'Save chat',
    defaultPath: 'a-b-c.md',
    filters: [{ name: 'Markdown', extensions: ['md'] }],
  })
  // The three characters are one run, so they become one dash, and the fallback name isn't needed.
  expect(await suggestedFor('?*:')).toMatchObject({ defaultPath: '-.md' })
  // The balloon is two UTF-16 units, which makes 81 with the 79 before it. It goes as a whole,
  // since half of it would be a broken character.
  expect(await suggestedFor(`${'x'.repeat(79)}🎈`)).toMatchObject({ defaultPath: `${'x'.repeat(79)}.md` })

  const filePath = join(folder, 'chat.md')
  writeFileSync(filePath, 'Saved earlier')
  // Shows whether that file itself was written into, which a full disk would leave empty.
  linkSync(filePath, join(folder, 'same file'))
  chooseFile.mockResolvedValueOnce({ canceled: false, filePath })
  expect(await exportConversation(chatId)).toBe(filePath)
  expect(readFileSync(filePath, 'utf8')).toMatch(/^# x+/)
  expect(readFileSync(join(folder, 'same file'), 'utf8')).toBe('Saved earlier')
  const taken = join(folder, 'taken')
  mkdirSync(taken)
  const names = readdirSync(folder)
  // A folder can't be replaced by a file, so the rename fails after the temporary file is written.
  // The unchanged listing shows that it was removed again.
  chooseFile.mockResolvedValueOnce({ canceled: false, filePath: taken })
  await expect(exportConversation(chatId)).rejects.toThrow(`The chat couldn't be saved as ${taken}.`)
  expect(readdirSync(folder)).toEqual(names)
})
