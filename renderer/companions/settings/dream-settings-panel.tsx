/*
 * Reads a companion's dream settings through the bridge and lets them be edited and saved as a
 * whole. The panel does the reading and mounts the form once there is a value. The form then holds
 * two copies, the settings last saved and the draft, and compares them to tell whether anything is
 * unsaved. The merge choice shows only while a trigger is set, and the instructions only under
 * 'explicit', yet hidden values stay in the draft and are sent along with it.
 */
import { type FormEvent, useState } from 'react'
import type { DreamSettings } from '../../../bridge/requests/agent-settings.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { ChoiceList } from '../../ui/forms/choice-list.tsx'
import { TextArea } from '../../ui/forms/field.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { useWork } from '../../ui/use-work.ts'
import { SaveRow } from './save-row.tsx'
import { StepCount } from './step-count.tsx'

/** Ready-made words for whoever reviews the memory updates of a companion. */
const COMPANION_REVIEW_GUIDANCE = `This agent is a long-term companion to one person. When you review its memory updates, follow these rules:
- Keep what matters to the relationship: the person's feelings, what they shared, important dates, people, pets, routines and preferences.
- Preserve the agent's own identity, voice and boundaries; change persona files only with care and a clear cause.
- Record emotional context as short dated notes (for example "12 May: nervous about the new job"), not as transcripts.
- Correct outdated facts where they stand instead of adding contradictions.
- Never store secrets, passwords or anything the person asked to forget.`

/** When a companion reflects on recent chats by itself, and what happens to its memory then. */
export function DreamSettingsPanel({ agentId }: { agentId: string }) {
  const bridge = useBridge()
  // False while there is no connection, so the notice waits until the backend is known to be the
  // cloud.
  const isOnCloud = useAppStore(({ connection }) => connection?.backend === 'cloud')
  // Only the starting value for the form, which copies it into state when it mounts. A later
  // reading of the same companion doesn't replace the draft; another `agentId`, being the form's
  // key, mounts a new form.
  const { value: stored, error } = useReading(agentId, () => bridge.getDreamSettings(agentId))
  return (
    <Section title="Dreaming" lead="While you're away, the agent reflects on recent chats and updates its memory.">
      {isOnCloud && (
        <InlineNotice>
          These settings are this computer's, for replies that run here. Other places have their own.
        </InlineNotice>
      )}
      {stored && <DreamForm key={agentId} agentId={agentId} stored={stored} />}
      {!stored && !error && <Loading />}
      <Failure>{error}</Failure>
    </Section>
  )
}

function DreamForm({ agentId, stored }: { agentId: string; stored: DreamSettings }) {
  const bridge = useBridge()
  // False only on Windows with a backend other than 'remote', which includes having no connection.
  // So 'win32' with 'cloud' gives false, 'win32' with 'remote' gives true, and another platform
  // gives true whatever the backend. It decides on a notice and nothing else: the settings can be
  // chosen and saved either way.
  const startsByItself = useAppStore(
    ({ connection }) => bridge.platform !== 'win32' || connection?.backend === 'remote',
  )
  const [saved, setSaved] = useState(stored)
  // Starts as the same object as `saved` and is replaced, not mutated, by each edit. Both the
  // comparison below and the identity check after a save rely on that.
  const [draft, setDraft] = useState(stored)
  const [justSaved, setJustSaved] = useState(false)
  const { busy, error, run } = useWork({ toldLater: true })
  // Compared as text, so an edit that is taken back counts as unchanged again. Key order matters
  // to this, and spreading a change over a key that is already there keeps its place. The form's
  // `data-unsaved` must become undefined rather than false: React would write "false" as an
  // attribute, and a `[data-unsaved]` selector like the settings dialog's would match it.
  const isChanged = JSON.stringify(draft) !== JSON.stringify(saved)
  const dreams = draft.trigger !== 'off'

  function edit(change: Partial<DreamSettings>) {
    // Builds on the latest draft instead of the rendered one, so two edits before the next render
    // both count, such as a focus that sets the trigger and a change of the step count.
    setDraft(before => ({ ...before, ...change }))
    setJustSaved(false)
  }

  function save(event: FormEvent) {
    event.preventDefault()
    // Guards the submit itself, whichever way it was set off: an unchanged draft isn't sent, and a
    // second save can't start while one is running.
    if (!isChanged || busy) return
    void run(async () => {
      // `draft` is the one from the render in which the save began, even if edits arrive during
      // the wait. Should the call fail, the lines below don't run, and the draft stays as it was
      // for another try.
      const answer = await bridge.setDreamSettings(agentId, draft)
      // The answer counts as saved, not what was sent. If 20 steps were sent and 30 typed
      // meanwhile, `saved` takes the answer, the draft keeps 30, and the form counts as changed
      // again.
      setSaved(answer)
      // What was edited meanwhile waits for the next save.
      setDraft(now => (now === draft ? answer : now))
      // This can undo the reset made by an edit during the save. The row therefore also asks for
      // `!isChanged` before it says that all is saved.
      setJustSaved(true)
    })
  }

  return (
    <form data-unsaved={(isChanged && !busy) || undefined} onSubmit={save} className="flex flex-col gap-5">
      <ChoiceList
        label="When to dream"
        value={draft.trigger}
        onChange={trigger => edit({ trigger })}
        options={[
          { value: 'off', label: 'Off', detail: 'The agent never dreams in the background.' },
          {
            value: 'step-count',
            label: (
              <StepCount
                value={draft.stepCount}
                inUse={draft.trigger === 'step-count'}
                onFocus={() => draft.trigger !== 'step-count' && edit({ trigger: 'step-count' })}
                onChange={stepCount => edit({ stepCount })}
              />
            ),
            detail: 'After a set amount of activity.',
          },
          {
            value: 'compaction-event',
            label: 'When the chat is summarised',
            detail: 'When older messages are summarised to make room.',
          },
        ]}
      />
      {dreams && !startsByItself && (
        <InlineNotice>
          Automatic dreaming doesn't run on Windows yet, so this choice is saved but nothing will start on its own. You
          can still start a dream yourself by typing <code className="font-mono text-sm">/dream</code> in a chat.
        </InlineNotice>
      )}
      {dreams && (
        <ChoiceList
          label="What happens to the changes"
          value={draft.merge}
          onChange={merge => edit({ merge })}
          options={[
            { value: 'auto', label: 'Save them straight away', detail: 'Changes go straight into memory.' },
            {
              value: 'explicit',
              label: 'Double-check them first',
              detail:
                "A second pass checks and revises the changes first. Uses more of your model allowance; it doesn't ask you.",
            },
          ]}
        />
      )}
      {dreams && draft.merge === 'explicit' && (
        <div className="flex flex-col items-start gap-2">
          <TextArea
            label={
              <>
                Review instructions <span className="font-normal text-quiet">(optional)</span>
              </>
            }
            rows={6}
            placeholder="Optional: what the reviewing agent should keep, change or avoid."
            hint="Review works without these: the agent already checks each change for accuracy, where it belongs and whether it fits existing memory. Anything you write here is added on top."
            className="w-full"
            value={draft.mergeInstructions}
            onChange={event => edit({ mergeInstructions: event.target.value })}
          />
          <Button small onClick={() => edit({ mergeInstructions: COMPANION_REVIEW_GUIDANCE })}>
            Use companion guidance
          </Button>
        </div>
      )}
      <SaveRow busy={busy} canSave={isChanged} saved={justSaved && !isChanged} error={error}>
        Save dream settings
      </SaveRow>
    </form>
  )
}
