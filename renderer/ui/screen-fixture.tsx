// One screen of the window for a test, and the hands that use it.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { onTestFinished } from 'vitest'
import type { Replies } from '../store/scripted-bridge.ts'
import { settled, startedStore } from '../store/scripted-store.ts'
import { StoreProvider } from '../store/use-app-store.tsx'

export async function openScreen(shown: ReactNode, replies: Replies = {}) {
  const scripted = await startedStore(replies)
  onTestFinished(cleanup)
  const { rerender, unmount } = render(
    <StoreProvider bridge={scripted.bridge} store={scripted.store}>
      {shown}
    </StoreProvider>,
  )
  await act(settled)
  return { ...scripted, rerender, unmount }
}

/** Lets everything follow from what is done. */
export const after = (step: () => unknown) =>
  act(async () => {
    step()
    await settled()
  })

export const press = (name: string | RegExp, role = 'button') =>
  after(() => fireEvent.click(screen.getByRole(role, { name })))

export const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })

export const type = (label: string | RegExp, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })

/** The Enter key in a field. */
export const submit = (label: string | RegExp) => after(() => fireEvent.submit(screen.getByLabelText(label)))

/** What the screen says has failed. */
export const failure = () => screen.queryByRole('alert')?.textContent
