// A form whose words lie in the window's storage until they are saved or given up, so that no other screen, reload or
// change of the account takes them away.
import { useLayoutEffect, useMemo, useSyncExternalStore } from 'react'
import { parseJson } from '../../ground/parse-json.ts'
import { onDraftChange, storeDraft, storedDraft } from '../store/kept-drafts.ts'

/** A single field that is always there. */
export function useKeptText(key: string) {
  const text = useSyncExternalStore(onDraftChange, () => storedDraft(key)) ?? ''
  return {
    text,
    write: (text: string) => storeDraft(key, text || null),
    /** For what has been done with this text: what was typed since stays. */
    clear: () => storedDraft(key) === text && storeDraft(key, null),
  }
}

interface Kept<Draft> {
  draft: Draft
  /** Tells this form from the next one. */
  opening: number
  /** Nothing has been typed in it yet, so it may go with its screen. */
  untouched?: boolean
  /** The page that is saving it. Another page can't know how that ended, and lets it be tried again. */
  savedBy?: number | undefined
}

const keptIn = <Draft>(text: string | null) => (parseJson(text ?? '') ?? null) as Kept<Draft> | null

function actionsOn<Draft extends object>(key: string) {
  const update = (next: (now: Kept<Draft> | null) => Kept<Draft> | null) => {
    const kept = next(keptIn(storedDraft(key)))
    storeDraft(key, kept && JSON.stringify(kept))
  }
  return {
    open: (draft: Draft) => update(() => ({ draft, opening: Math.random(), untouched: true })),
    /** For what is typed. A form that is always there begins with the first of it, which then has all fields. */
    change: (fields: Partial<Draft>) =>
      update(now => ({
        draft: { ...now?.draft, ...fields } as Draft,
        opening: now?.opening ?? Math.random(),
        savedBy: now?.savedBy,
      })),
    /** For what became of the thing itself, without anything being typed. */
    renew: (fields: Partial<Draft>) => update(now => now && { ...now, draft: { ...now.draft, ...fields } }),
    close: () => update(() => null),
    closeUntouched: () => update(now => (now?.untouched ? null : now)),
    /** Closes the form once it's saved, also from another screen; the next form stays as it is. */
    async save(work: () => Promise<unknown>): Promise<void> {
      const own = keptIn(storedDraft(key))?.opening
      const end = (next: (now: Kept<Draft>) => Kept<Draft> | null) =>
        update(now => (now?.opening === own && now ? next(now) : now))
      end(({ draft, opening }) => ({ draft, opening, savedBy: performance.timeOrigin }))
      try {
        await work()
        end(() => null)
      } catch (failure) {
        end(({ draft, opening }) => ({ draft, opening }))
        throw failure
      }
    },
  }
}

export type KeptForm<Draft extends object> = ReturnType<typeof useKeptForm<Draft>>

/** The draft is null while the form is closed. One from before an update lacks the fields that are new in its form. */
export function useKeptForm<Draft extends object>(key: string) {
  const text = useSyncExternalStore(onDraftChange, () => storedDraft(key))
  const kept = useMemo(() => keptIn<Draft>(text), [text])
  const actions = useMemo(() => actionsOn<Draft>(key), [key])
  useLayoutEffect(() => actions.closeUntouched(), [actions])
  return {
    ...actions,
    draft: kept?.draft ?? null,
    opening: kept?.opening ?? null,
    /** Something was typed in it. */
    touched: kept !== null && !kept.untouched,
    saving: kept?.savedBy === performance.timeOrigin,
  }
}
