/*
 * Runs a store over kept window storage and checks what deleting the selected companion does to
 * unsent text. The same snapshot is taken before the deletion, after a refused one and after one
 * that succeeds, so that a refusal can be shown to change nothing while a success removes one
 * companion's words and leaves the other's.
 */
import { expect, test } from 'vitest'
import { sampleAgent, sampleChat } from '../fixture/bridge.ts'
import { startedStore } from '../fixture/store.ts'
import { keptStorage } from '../fixture/window-storage.ts'
import { draftKey, storeDraft, storedDraft } from '../kept-drafts.ts'
import { EMPTY_CHAT } from '../state.ts'

test("a deleted companion's unsent words leave the window's storage, and nobody else's do", async () => {
  const listAgents = () => [sampleAgent('anna'), sampleAgent('ben')]
  const listConversations = (agentId: string) => [sampleChat(`${agentId}-chat`, { agentId })]
  const { storage, words } = keptStorage()
  const { get, store, clock, replies } = await startedStore({ listAgents, listConversations }, storage)
  const message = { id: 'm1', agentId: 'anna', text: 'Private', attachments: [], cwd: '/' }
  store.setState({
    drafts: { 'main:anna': 'Private', 'new:anna': 'Private', 'anna-chat': 'Private', 'ben-chat': 'For Ben' },
    attachments: { 'anna-chat': [{ kind: 'text', name: 'note.md', text: 'Private' }] },
    chats: { 'anna-chat': { ...EMPTY_CHAT, queue: [message], queuePauseReason: 'offline' } },
  })
  storeDraft(draftKey('schedule', 'anna'), 'Private')
  storeDraft(draftKey('schedule', 'ben'), 'About Ben')
  // The clock moves on before the storage is read, so that a write waiting on a timer of up to
  // that length has been made by then.
  function stored() {
    clock.advance(300)
    return [words(), ...['anna', 'ben'].map(id => storedDraft(draftKey('schedule', id)))].join()
  }
  const before = stored()

  replies.deleteAgent = () => Promise.reject(new Error('Still at work.'))
  await expect(get().deleteAgent()).rejects.toThrow('Still at work.')
  expect(stored()).toBe(before)

  replies.deleteAgent = () => undefined
  // The deletion ends by refreshing the companions, so the scripted list must lack "anna" from
  // here on as well.
  replies.listAgents = () => [sampleAgent('ben')]
  await get().deleteAgent()
  expect(stored()).not.toContain('Private')
  expect(stored()).toMatch(/For Ben.*About Ben/)
})
