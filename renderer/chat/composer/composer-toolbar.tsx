/*
 * Lays out the controls under the message field and decides from the store which of them apply to
 * the open chat. The model and reasoning menus read the same chosen value and write through the
 * same setter, so a change in one shows in the other. From the model picker the choice can also be
 * made the companion's own, which goes through the store and reports a failure as a notice.
 */
import { messageOf } from '../../../ground/message-of.ts'
import { localFolderAvailable } from '../../execution/hold-notices.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { resolveModel, selectEffort, selectModel } from '../../store/model-choice.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { ModelPicker } from '../../ui/forms/model-picker.tsx'
import { AddMenu } from './add-menu.tsx'
import { backToWriting } from './composer-focus.ts'
import { composerChat } from './composer-state.ts'
import { ContextMeter } from './context-meter.tsx'
import { ExecutionPlaces } from './execution-places.tsx'
import { FolderMenu } from './folder-menu.tsx'
import { GptUsageMeter } from './gpt-usage-meter.tsx'
import { PermissionMenu } from './permission-menu.tsx'
import { ReasoningMenu } from './reasoning-menu.tsx'
import { SendButtons } from './send-buttons.tsx'

/** What goes with the next message, and how it is answered. */
export function ComposerToolbar({ disabled }: { disabled: boolean }) {
  // The folder menu depends on the settings, on where the chat runs and on whether a chat is open
  // at all, so the three are judged together in the selector.
  const hasFolder = useAppStore(state =>
    localFolderAvailable(state.settings, composerChat(state).execution, state.activeId),
  )
  // Such a chat keeps the model and permissions of the runtime that has it.
  const follows = useAppStore(state => composerChat(state).execution?.followsOwner === true)
  const isOnCloud = useAppStore(({ settings }) => settings?.backend === 'cloud')
  return (
    <div className="flex flex-wrap items-center gap-x-0.5 gap-y-1 px-2 pb-2">
      <AddMenu disabled={disabled} />
      {isOnCloud && <ExecutionPlaces />}
      {hasFolder && <FolderMenu />}
      {!follows && <ModelChoice />}
      <div className="ml-auto flex items-center gap-0.5">
        {!follows && <PermissionMenu />}
        <GptUsageMeter />
        <ContextMeter />
        <SendButtons disabled={disabled} />
      </div>
    </div>
  )
}

/**
 * Both menus work on the value stored under the composer's key, so a choice made here belongs to
 * this chat and leaves the companion's model as it is.
 */
function ModelChoice() {
  const value = useAppStore(state => selectModel(state, composerKey(state)))
  const effort = useAppStore(state => selectEffort(state, composerKey(state)))
  const models = useAppStore(state => state.models)
  const setModel = useAppStore(state => state.setModel)
  return (
    <div className="flex min-w-0 items-center">
      <ModelPicker
        compact
        finalFocus={backToWriting}
        value={value}
        effort={effort}
        models={models}
        onChange={setModel}
        footer={close => <MakeDefault value={value} onDone={close} />}
      />
      <ReasoningMenu value={value} effort={effort} models={models} onChange={setModel} />
    </div>
  )
}

/** Gives the companion the model that was picked for this chat. */
function MakeDefault({ value, onDone }: { value: string | null; onDone: () => void }) {
  const store = useStoreApi()
  const models = useAppStore(state => state.models)
  const companion = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId))
  const model = resolveModel(value, models)?.model
  // Both sides are resolved before they are compared, so two values that lead to the same handle
  // count as equal and the button stays away. It is offered when the companion's own model cannot
  // be resolved, since undefined differs from any handle.
  if (!companion || !model || model.handle === resolveModel(companion.model, models)?.model.handle) return null
  function make() {
    const { updateAgent, setNotice } = store.getState()
    // The picker closes first and does not wait for the update, so a failure that comes later has
    // to be told in the app's notice.
    onDone()
    updateAgent({ model: model!.handle }).catch(error => setNotice(messageOf(error)))
  }
  return (
    <Button small look="plain" onClick={make} className="w-full">
      <span className="truncate">
        Make {model.label} the default for {companion.name}
      </span>
    </Button>
  )
}
