/*
 * Starts the page: sets up three page-wide behaviours, then creates the store from the bridge, the
 * window's clock and this window's kept words and files. The app is drawn inside a provider that
 * hands the bridge and the store to its components.
 */
import './theme.css'
import { createRoot } from 'react-dom/client'
import type { Bridge } from '../bridge/bridge.ts'
import type { Clock } from '../bridge/clock.ts'
import { App } from './frame/app.tsx'
import { letCaretRest } from './frame/resting-caret.ts'
import { undoWholeWords } from './frame/whole-undo.ts'
import { createAppStore } from './store/app-store.ts'
import { filesOfThisWindow } from './store/composer/kept-files.ts'
import { wordsOfThisWindow } from './store/composer/kept-words.ts'
import { StoreProvider } from './store/use-app-store.tsx'
import { keepPlace } from './ui/keyboard/keep-place.ts'

declare global {
  /** Put into the page before its own code runs. */
  var bridge: Bridge
}

const windowClock: Clock = {
  now: Date.now,
  // Returns the function that cancels the timer; calling it after `action` has run does nothing.
  after(ms, action) {
    const timer = setTimeout(action, ms)
    return () => clearTimeout(timer)
  },
}

keepPlace()
letCaretRest()
undoWholeWords()
createRoot(document.getElementById('root')!).render(
  <StoreProvider
    bridge={bridge}
    store={createAppStore(bridge, windowClock, {
      words: wordsOfThisWindow(bridge),
      files: filesOfThisWindow(),
    })}
  >
    <App />
  </StoreProvider>,
)
