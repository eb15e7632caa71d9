import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { sampleAgent } from '../store/scripted-bridge.ts'
import { settled, startedStore } from '../store/scripted-store.ts'
import { StoreProvider } from '../store/use-app-store.tsx'
import { describeCreateError } from './create-error.ts'
import { NewAgentDialog } from './new-agent-dialog.tsx'

afterEach(cleanup)

test('a companion is made by name; a refusal is told, and one that comes late closes nothing', async () => {
  const scripted = await startedStore({ createAgent: () => Promise.reject(new Error('Unknown model: p/one')) })
  render(
    <StoreProvider bridge={scripted.bridge} store={scripted.store}>
      <NewAgentDialog />
    </StoreProvider>,
  )
  const setOpen = (open: boolean) => act(() => scripted.get().setNewAgentOpen(open))
  const create = (name: string) =>
    act(async () => {
      fireEvent.change(screen.getByLabelText('Name'), { target: { value: name } })
      fireEvent.submit(screen.getByLabelText('Name'))
      await settled()
    })
  setOpen(true)
  await create('  ')
  await create(' Ada ')
  expect(scripted.calls('createAgent')).toEqual([[{ name: ' Ada ' }]])
  expect(screen.getByRole('alert').textContent).toMatch(/^The model p\/one wasn't accepted/)

  const slow = Promise.withResolvers<ReturnType<typeof sampleAgent>>()
  scripted.replies.createAgent = () => slow.promise
  await create('Ada')
  setOpen(false)
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  setOpen(true)
  await act(async () => {
    slow.resolve(sampleAgent('ada'))
    await settled()
  })
  expect(scripted.get()).toMatchObject({ agentId: 'ada', newAgentOpen: true })
})

test('a refused model is explained', () => {
  expect(describeCreateError('An unknown model was asked for')).toMatch(/^That model wasn't accepted/)
  expect(describeCreateError('The disk is full.')).toBe('The disk is full.')
})
