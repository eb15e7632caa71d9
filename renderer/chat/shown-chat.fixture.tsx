// A part of the chat screen on the page, for tests of what a person finds there.
import { act, fireEvent, render, screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import type { Replies } from '../store/fixture/bridge.ts'
import { chatting } from '../store/fixture/chatting.ts'
import { settled } from '../store/fixture/store.ts'
import { StoreProvider } from '../store/use-app-store.tsx'

/** Anna's chat "c1" is open. */
export async function showInChat(part: ReactNode, replies: Replies = {}) {
  const chat = await chatting(replies)
  const view = render(
    <StoreProvider bridge={chat.bridge} store={chat.store}>
      {part}
    </StoreProvider>,
  )
  await act(settled)
  return { ...chat, view }
}

export const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })
export const hasButton = (name: string | RegExp) => screen.queryByRole('button', { name }) !== null

/** Acts, and lets follow what follows from it. */
export const doing = (something: () => unknown) =>
  act(async () => {
    something()
    await settled()
  })

export const click = (element: Element) => doing(() => fireEvent.click(element))
export const press = (name: string | RegExp) => click(button(name))
