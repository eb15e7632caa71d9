import { createContext } from 'react'

/** Opens what a link names beside the text in which it stands. Whoever shows a text that has neighbours provides it. */
export const FollowRelativeLink = createContext<((address: string) => void) | null>(null)
