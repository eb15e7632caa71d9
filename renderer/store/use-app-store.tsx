import { createContext, type ReactNode, useContext } from 'react'
import { type StoreApi, useStore } from 'zustand'
import type { Bridge } from '../../bridge/bridge.ts'
import type { AppStore } from './actions.ts'

interface Window {
  bridge: Bridge
  store: StoreApi<AppStore>
}

const WindowContext = createContext<Window | null>(null)

/** Gives the screens below it their store and bridge; a test makes its own. */
export const StoreProvider = ({ bridge, store, children }: Window & { children: ReactNode }) => (
  <WindowContext value={{ bridge, store }}>{children}</WindowContext>
)

function useWindow(): Window {
  const window = useContext(WindowContext)
  if (!window) throw new Error('A screen needs a StoreProvider above it.')
  return window
}

/**
 * Draws the screen again when the selected value changes by identity. A selector that makes a new list or
 * record each time needs `useShallow` of zustand around it.
 */
export const useAppStore = <Value,>(selector: (state: AppStore) => Value): Value =>
  useStore(useWindow().store, selector)

/** For code that reads the store at the moment of an event. */
export const useStoreApi = (): StoreApi<AppStore> => useWindow().store

/** For a screen's own requests, whose results no other screen needs. */
export const useBridge = (): Bridge => useWindow().bridge
