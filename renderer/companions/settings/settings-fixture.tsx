/*
 * Draws a settings screen on a scripted bridge and store for tests, and offers the gestures to
 * work it. Pressing and submitting wait inside `act` until the replies have settled, so a test can
 * check the screen right after awaiting them.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import type { AgentDetails } from '../../../bridge/records/agents.ts'
import { type Replies, sampleAgent } from '../../store/scripted-bridge.ts'
import { settled, startedStore } from '../../store/scripted-store.ts'
import { StoreProvider } from '../../store/use-app-store.tsx'

/**
 * `change` is spread last, so it wins over the nulls.
 */
export const sampleDetails = (change: Partial<AgentDetails> = {}): AgentDetails => ({
  ...sampleAgent('anna'),
  system: null,
  contextWindow: null,
  ...change,
})

/** One screen in a window whose main process answers as the test says; "anna" is selected. */
export async function show(content: ReactNode, replies: Replies = {}) {
  const scripted = await startedStore(replies)
  const view = render(
    <StoreProvider bridge={scripted.bridge} store={scripted.store}>
      {content}
    </StoreProvider>,
  )
  // Lets the requests that the screen makes on opening be answered first.
  await act(settled)
  return { ...scripted, ...view }
}

export const button = (name: string | RegExp) => screen.getByRole('button', { name }) as HTMLButtonElement

/**
 * Text is looked up as a button's name; anything else is passed as an element.
 */
export const press = (target: string | RegExp | Element) =>
  act(async () => {
    fireEvent.click(target instanceof Element ? target : button(target))
    await settled()
  })

export const type = (label: string | RegExp, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })

/**
 * The event starts at the field and bubbles to its form, so a disabled button doesn't stop it.
 */
export const submit = (label: string) =>
  act(async () => {
    fireEvent.submit(screen.getByLabelText(label))
    await settled()
  })
