// A companion that is being thought up is kept in the window's storage until it exists, so that closing the dialog or the
// application loses nothing.
import { useEffect, useRef, useState } from 'react'
import { COMPANION_PERSONAL } from '../../../bridge/companion-prompt.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { remember, remembered } from '../../ui/remembered.ts'
import type { Preset, SeedEdits } from './memory-seeds.ts'
import { type CompanionDraft, initialDraft, STEPS, type StepId } from './questions.ts'

const DRAFT_KEY = 'tallowmere.companionDraft'

export interface SavedDraft {
  draft: CompanionDraft
  edits: SeedEdits
  step: StepId
  preset: Preset
  personal: string
  model: string | null
}

const NEW_DRAFT: SavedDraft = {
  draft: initialDraft,
  edits: {},
  step: 'ai',
  preset: 'letta',
  personal: COMPANION_PERSONAL,
  model: null,
}

/** What can't be read is as good as nothing: then one begins anew. */
function loadSaved(): SavedDraft | null {
  const saved = parseJson(remembered(DRAFT_KEY) ?? '') as Partial<Record<keyof SavedDraft, unknown>> | null | undefined
  if (!saved?.draft) return null
  return {
    draft: { ...initialDraft, ...textsOf(saved.draft) },
    edits: Object.fromEntries(Object.entries(Object(saved.edits)).map(([label, edit]) => [label, textsOf(edit)])),
    step: STEPS.find(({ id }) => id === saved.step)?.id ?? 'ai',
    preset: saved.preset === 'companion' ? 'companion' : 'letta',
    personal: typeof saved.personal === 'string' ? saved.personal : COMPANION_PERSONAL,
    model: typeof saved.model === 'string' ? saved.model : null,
  }
}

/** Saves every change at once. `discard` removes the draft, unless it has become another one's meanwhile. */
export function useSavedDraft() {
  const [saved, setSaved] = useState(() => loadSaved() ?? NEW_DRAFT)
  const written = useRef('')
  useEffect(() => {
    written.current = JSON.stringify(saved)
    remember(DRAFT_KEY, written.current)
  }, [saved])
  return {
    saved,
    change: (part: Partial<SavedDraft>) => setSaved(now => ({ ...now, ...part })),
    discard() {
      if (remembered(DRAFT_KEY) === written.current) localStorage.removeItem(DRAFT_KEY)
    },
  }
}

const textsOf = (record: unknown) =>
  Object.fromEntries(Object.entries(Object(record)).filter(([, value]) => typeof value === 'string'))
