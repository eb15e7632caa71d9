/*
 * Checks that requests about a fenced companion are refused before they reach their handler. Five
 * handlers share one mock and are tried for the fenced 'copy' and for 'ann', who is free.
 */
import { expect, test, vi } from 'vitest'
import { sparingLocked } from './locked-companions.ts'
import type { Services } from './services.ts'

test('nothing about a locked companion can be changed, by its own id or by that of a chat', async () => {
  const change = vi.fn((_subject: unknown) => 'done')
  const handlers = {
    updateAgent: change,
    writeMemoryFile: change,
    installSkill: change,
    renameConversation: change,
    deleteAgent: change,
  }
  const agentIdFor = (chatId: string) => chatId.split(':')[1]!
  const fences = { isAgentRecoveryFenced: (id: string) => id === 'copy' }
  const served = sparingLocked(handlers, { live: { agentIdFor }, fences } as unknown as Services)
  const tried = async (agentId: string) => {
    // Matched to the handlers by position: the third is an object for installSkill, the fourth a
    // chat id, from which 'chat:copy' leads to 'copy'.
    const subjects = [agentId, agentId, { target: 'agent', agentId }, `chat:${agentId}`, agentId]
    const names = Object.keys(handlers) as (keyof typeof handlers)[]
    const ends = names.map(async (name, at) => served[name](subjects[at]))
    return (await Promise.allSettled(ends)).map(({ status }) => status === 'fulfilled')
  }
  expect(await tried('copy')).toEqual([false, false, false, false, true])
  expect(await tried('ann')).toEqual(Array(5).fill(true))
  // One call for 'copy', its deletion, and five for 'ann'.
  expect(change).toHaveBeenCalledTimes(6)
  await expect(served.updateAgent('copy')).rejects.toMatchObject({ outcome: 'not-done' })
  // A skill for the computer isn't about the companion, so the fence isn't asked.
  expect(await served.installSkill({ target: 'computer', agentId: 'copy' })).toBe('done')
})
