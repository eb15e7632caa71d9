/*
 * Edits an agent's settings by keeping two copies of the fields, the saved ones and those on
 * screen, and sending just their difference. A save moves the saved copy forward; a prompt reading
 * after an upgrade moves both. Saving and upgrading exclude each other, as both can write the
 * prompt: the upgrade panel is there while the prompt is saved and no save runs, and Save waits
 * for the upgrade and its lock. The panels below stand apart and get just the id and the saved
 * name.
 */
import { type FormEvent, memo, useState } from 'react'
import { companionPromptParts } from '../../../bridge/companion-prompt.ts'
import type { AgentDetails } from '../../../bridge/records/agents.ts'
import { resolveModel } from '../../store/model-choice.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { ModelPicker } from '../../ui/forms/model-picker.tsx'
import { useWork } from '../../ui/use-work.ts'
import { type AgentFields, changesOf, fieldsOf } from './agent-update.ts'
import { ContextWindowField } from './context-window-field.tsx'
import { DeleteAgent } from './delete-agent.tsx'
import { DreamSettingsPanel } from './dream-settings-panel.tsx'
import { AgentLookPanel } from './looks/agent-look-panel.tsx'
import { PromptLockNotices } from './prompt/prompt-lock-notices.tsx'
import { PromptRepairPanel } from './prompt/prompt-repair-panel.tsx'
import { SystemPromptField } from './prompt/system-prompt-field.tsx'
import { usePromptLock } from './prompt/use-prompt-lock.ts'
import { SaveRow } from './save-row.tsx'
import { SecretsPanel } from './secrets-panel.tsx'
import { ToolsetPanel } from './toolset-panel.tsx'

interface AgentFormProps {
  initial: AgentDetails
}

export function AgentForm({ initial }: AgentFormProps) {
  const { id } = initial
  const bridge = useBridge()
  const models = useAppStore(state => state.models)
  const updateAgent = useAppStore(state => state.updateAgent)
  // Both copies take `initial` when the form mounts and ignore later values, so another agent
  // needs a form mounted anew.
  const [saved, setSaved] = useState(() => fieldsOf(initial))
  const [fields, setFields] = useState(saved)
  const { busy, error, run } = useWork({ toldLater: true })
  const [justSaved, setJustSaved] = useState(false)
  const [isUpgrading, setUpgrading] = useState(false)

  const changes = changesOf(fields, saved)
  const isChanged = Object.keys(changes).length > 0
  // The upgrade panel works on the saved prompt. Showing it beside unsaved edits would have the
  // person review a text other than the one in the field.
  const isPromptSaved = fields.system === saved.system
  const lock = usePromptLock({
    agentId: id,
    isInUse: busy || !isPromptSaved,
    // Puts the prompt into both copies, so it counts as saved, and leaves unsaved edits to the
    // other fields alone. The prompt field is disabled while locked, so no typing there is lost.
    onRead(system) {
      setSaved(before => ({ ...before, system }))
      setFields(before => ({ ...before, system }))
      setJustSaved(false)
    },
  })
  // Holding Save back during an upgrade also keeps `busy` from turning true, which would unmount
  // the upgrade panel in the middle of its work.
  const canSave = isChanged && fields.name.trim() !== '' && !busy && !isUpgrading && !lock.isLocked

  function edit(change: Partial<AgentFields>) {
    setFields(before => ({ ...before, ...change }))
    setJustSaved(false)
  }

  function save(event: FormEvent) {
    event.preventDefault()
    if (!canSave) return
    void run(async () => {
      // `changes` and `fields` are those of the moment Save was pressed. Fields other than the
      // prompt stay open meanwhile, so what is typed during the save differs from the new saved
      // copy and remains an unsaved change.
      const { name, description } = await updateAgent(changes)
      const contextWindow = (await newModelsSize()) ?? fields.contextWindow
      // The model as it was picked: the answer may name the same one differently.
      setSaved({ ...fields, name, description: description ?? '', contextWindow })
      // The new size is shown unless another was picked during the save. With 9000 at the start
      // and 131,072 read afterwards, a field still at 9000 moves along, while one set to 200,000
      // meanwhile stays and counts as changed.
      setFields(now => (now.contextWindow === fields.contextWindow ? { ...now, contextWindow } : now))
      setJustSaved(true)
    })
  }

  /** A companion without a context window of its own has that of its model. */
  async function newModelsSize(): Promise<number | null> {
    // With the model unchanged there is no new size to learn, and a size sent along was chosen by
    // the person and stands.
    if (!changes.model || changes.contextWindowLimit) return null
    // The save has already succeeded here, so a failed reading must not be reported as its
    // failure. It gives `null`, and the size in the form is kept.
    const agent = await bridge.getAgent(id).catch(() => null)
    return agent?.contextWindow ?? null
  }

  return (
    <>
      <div className="flex flex-col gap-5">
        <form
          noValidate
          data-unsaved={(isChanged && !busy) || undefined}
          onSubmit={save}
          className="flex flex-col gap-5"
        >
          <Field label="Name" value={fields.name} onChange={event => edit({ name: event.target.value })} />
          <Field
            label="Description"
            placeholder="What this agent is for"
            value={fields.description}
            onChange={event => edit({ description: event.target.value })}
          />
          <div className="flex flex-col gap-1.5">
            <span aria-hidden className="font-medium">
              Default model
            </span>
            <ModelPicker
              label="Default model"
              value={fields.model}
              models={models}
              placement="bottom"
              onChange={model => edit({ model })}
            />
            <p className="text-quiet text-sm">Used for new chats. A chat keeps the model you pick for it.</p>
          </div>
          <ContextWindowField
            value={fields.contextWindow}
            max={resolveModel(fields.model, models)?.model.contextWindow ?? null}
            onChange={contextWindow => edit({ contextWindow })}
          />
          <SystemPromptField
            value={fields.system}
            savedValue={saved.system}
            disabled={busy || isUpgrading || lock.isLocked}
            onChange={system => edit({ system })}
          />
          <SaveRow busy={busy} canSave={canSave} saved={justSaved && !isChanged} error={error}>
            Save
          </SaveRow>
        </form>
        <PromptLockNotices lock={lock} isUpgrading={isUpgrading} />
        {!isPromptSaved && saved.system !== null && companionPromptParts(saved.system) && (
          <p className="text-quiet leading-normal">Save personal prompt edits before reviewing a technical update.</p>
        )}
      </div>
      {isPromptSaved && !busy && (
        <PromptRepairPanel
          agentId={id}
          system={saved.system}
          blocked={lock.isLocked}
          onMutationStart={lock.lock}
          onBusyChange={setUpgrading}
          onRestored={lock.restored}
          onRestoreUncertain={lock.uncertain}
        />
      )}
      <Panels agentId={id} name={saved.name} />
    </>
  )
}

/** Apart from the form, so that typing there draws none of them again. */
const Panels = memo(({ agentId, name }: { agentId: string; name: string }) => (
  <>
    <AgentLookPanel agentId={agentId} name={name} />
    <ToolsetPanel agentId={agentId} />
    <SecretsPanel agentId={agentId} />
    <DreamSettingsPanel agentId={agentId} />
    <DeleteAgent name={name} />
  </>
))
