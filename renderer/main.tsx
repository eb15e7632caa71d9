import './theme.css'
import { createRoot } from 'react-dom/client'
import { App } from './frame/app.tsx'
import { createAppStore } from './store/app-store.ts'
import { StoreProvider } from './store/use-app-store.tsx'
import { keepPlaceInDialogs } from './ui/keep-place.ts'
import { windowBridge } from './window-bridge.ts'
import { windowClock } from './window-clock.ts'

keepPlaceInDialogs()
createRoot(document.getElementById('root')!).render(
  <StoreProvider bridge={windowBridge} store={createAppStore(windowBridge, windowClock, localStorage)}>
    <App />
  </StoreProvider>,
)
