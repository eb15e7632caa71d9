import { expect, test, vi } from 'vitest'
import { ps } from '../../../ground/programs/process-tree.ts'
import { probeProcess } from './process-probe.ts'

vi.mock('../../../ground/programs/process-tree.ts', () => ({ ps: vi.fn() }))

test.each([
  ['is just ending', false, 'gone'],
  ['only hides its command line', true, 'alive'],
])('a process that %s is looked at twice', async (_what, stays, presence) => {
  const signal = vi.spyOn(process, 'kill').mockReturnValue(true)
  const looks = vi.mocked(ps).mockReset()
  looks.mockImplementation(async () => {
    if (!stays) {
      signal.mockImplementation(() => {
        throw Object.assign(new Error('No such process'), { code: 'ESRCH' })
      })
    }
    return 'Thu Jan  1 00:00:00 2026'
  })
  const probe = await probeProcess(4711, 'darwin')
  const signals = signal.mock.calls.length
  signal.mockRestore()
  expect([probe.presence, probe.command, signals]).toEqual([presence, null, 2])
})
