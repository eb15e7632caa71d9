import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { LooksFolder } from '../../tools/looks.ts'
import type { Services } from '../services.ts'
import { agentHandlers } from './agents.ts'

test('a deleted companion takes its look along, and is deleted also when that fails', async () => {
  const folder = temporaryFolder()
  const left = { notice: 'Some files are left.' }
  const companions = { deleteAgent: vi.fn(async () => left) }
  const looks = new LooksFolder(folder)
  const intentions = { forgetCompanion: vi.fn() }
  const { deleteAgent } = agentHandlers({
    companions,
    intentions,
    looks,
    schedules: { forgetCompanion() {} },
    freeBackupOfDeleted() {},
  } as unknown as Services)
  looks.setLookStyle('ann', { accent: '#123456' })
  looks.setLookStyle('bo', { accent: '#123456' })
  // The handler must hand back the very notice that the deletion gave, hence toBe and not a
  // comparison of contents.
  expect(await deleteAgent('ann')).toBe(left)
  expect(Object.keys(looks.getLooks().agents)).toEqual(['bo'])
  expect(intentions.forgetCompanion).toHaveBeenCalledExactlyOnceWith('ann')

  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A folder with something in it takes the place of looks.json, so the file can't be written and
  // forgetting the look fails.
  rmSync(join(folder, 'looks.json'))
  mkdirSync(join(folder, 'looks.json', 'in-the-way'), { recursive: true })
  expect(await deleteAgent('bo')).toBe(left)
  expect(warned).toHaveBeenCalledWith(expect.stringContaining('the look of a deleted companion is still there'))
  warned.mockRestore()

  // A rejected deletion must stop the handler before it touches anything else. The look of "bo" is
  // still there from the failed attempt above and has to remain.
  companions.deleteAgent.mockRejectedValueOnce(new Error('No connection.'))
  await expect(deleteAgent('bo')).rejects.toThrow('No connection.')
  expect(Object.keys(looks.getLooks().agents)).toEqual(['bo'])
})
