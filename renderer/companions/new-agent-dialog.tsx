/*
 * Shows a single dialog whose open state, aside state and first page come from the app's store,
 * while the page now shown is kept here. The pages turn within the same dialog, whose width and
 * texts follow the page. Closing goes through the store, and the way back from a page leads to the
 * choice of starts.
 */
import { useState } from 'react'
import { useAppStore } from '../store/use-app-store.tsx'
import { Dialog } from '../ui/overlays/dialog.tsx'
import { CompanionBuilder } from './builder/companion-builder.tsx'
import { NewAgentForm } from './new-agent-form.tsx'
import { StartChoice } from './start-choice.tsx'

const NEW_AGENT = {
  width: 'small',
  title: 'New agent',
  description: 'An agent keeps its own memory across every chat you have with it.',
} as const

const NEW_COMPANION = {
  width: 'large',
  tall: true,
  title: 'New companion',
  description: 'Three short pages, then you review exactly what goes into their memory.',
} as const

/** Where every new companion is made. */
export function NewAgentDialog() {
  const open = useAppStore(state => state.newAgentOpen)
  const aside = useAppStore(state => state.newAgentAside)
  const start = useAppStore(state => state.newAgentStart)
  const setOpen = useAppStore(state => state.setNewAgentOpen)
  const [mode, setMode] = useState<'choose' | 'blank' | 'companion'>(start)
  const [opened, setOpened] = useState({ open, aside, start })
  // What is closing keeps its looks until it has gone.
  if (opened.open !== open || opened.aside !== aside || opened.start !== start) {
    setOpened({ open, aside, start })
    // `opened` still holds the values of the render before. A dialog coming back from aside thus
    // keeps its page instead of going to `start`, and one that closes keeps its mode.
    if (open && !opened.aside) setMode(start)
  }

  const screen = { onClose: () => setOpen(false), onBack: () => setMode('choose') }
  return (
    <Dialog open={open} aside={aside} onClose={screen.onClose} {...(mode === 'companion' ? NEW_COMPANION : NEW_AGENT)}>
      {mode === 'choose' && <StartChoice onPick={setMode} />}
      {mode === 'blank' && <NewAgentForm {...screen} />}
      {mode === 'companion' && <CompanionBuilder {...screen} />}
    </Dialog>
  )
}
