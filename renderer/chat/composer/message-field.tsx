/*
 * Binds a growing text field to the open chat's draft in the store, with suggestions for slash
 * commands above it. Keys go first to the suggestions, and only what those leave can send the
 * message. The field is replaced by a new one whenever the draft changes from outside, which gives
 * it a fresh undo history. Layout effects then decide whether the keyboard belongs in it, and
 * depend on the order in which they are declared.
 */
import { type ClipboardEvent, type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from 'react'
import type { ModCommand } from '../../../bridge/requests/commands.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { type SlashCommand, suggestCommands, withModCommands } from '../../store/sending/slash-commands.ts'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { isStarting } from '../open-chat.ts'
import { CommandList } from './command-list.tsx'
import { focusComposer, focusOpenedComposer } from './composer-focus.ts'
import { canSend, composerChat, isReplying } from './composer-state.ts'
import { pastedFiles } from './pasted-files.ts'

/**
 * Shared empty arrays: the selector for the chat's commands has to return the same reference while
 * there are none, or each call would look like a change.
 */
const NO_COMMANDS: ModCommand[] = []
const NONE: SlashCommand[] = []

/** Whoever comes back to half a message goes on behind it. */
const writeBehind = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length)

export function MessageField({ disabled }: { disabled: boolean }) {
  const store = useStoreApi()
  const key = useAppStore(composerKey)
  const draft = useAppStore(state => state.drafts[key] ?? '')
  const name = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.name ?? 'your companion')
  const replying = useAppStore(state => state.activeId !== null && isReplying(state))
  const follows = useAppStore(state => composerChat(state).execution?.followsOwner === true)
  const mods = useAppStore(
    ({ chatCommands, activeId }) => (activeId && chatCommands[activeId]?.commands) || NO_COMMANDS,
  )
  // No suggestions while the field is disabled or the chat's execution has followsOwner set. The
  // list then stays hidden and the keys keep their plain meaning.
  const commands = disabled || follows ? NONE : suggestCommands(draft, withModCommands(mods))
  const [marked, setMarked] = useState(0)
  // The list shrinks as the person types, so the mark is held within it: mark 4 in a list of two
  // becomes 1. With no commands this is -1, which finds no command below.
  const current = Math.min(marked, commands.length - 1)
  const listId = useId()
  const starting = useAppStore(isStarting)
  const wasStarting = useRef(false)
  const calls = useAppStore(state => state.chatCalls)
  // Words that weren't written in this field get one of their own: in the same one, redo would bring back sent messages.
  const written = useRef(draft)
  const field = useRef(0)
  // Compared during the render, so that the new key takes effect in the same pass. Typing sets the
  // ref beforehand and doesn't come in here; a sent, picked or switched draft does.
  if (written.current !== draft) {
    written.current = draft
    field.current++
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat's field is another field, one that is called for is wanted again, and what asks there comes after it
  useLayoutEffect(() => {
    // A new chat that has just been made was open before: the person may have gone on to something else.
    const wasOpen = wasStarting.current && !store.getState().pendingFirstMessage
    // What focusOpenedComposer returns goes to React as this effect's cleanup.
    return disabled || wasOpen ? undefined : focusOpenedComposer()
  }, [key, calls, disabled])
  // Has to stay below the effect above. Effects run in the order of their declaration, so the one
  // above still reads the value from before this change.
  useLayoutEffect(() => {
    wasStarting.current = starting
  }, [starting])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keyboard was in the field before
  useLayoutEffect(() => {
    // When a focused field is removed, the browser gives the focus to the body. Only then is it
    // claimed for the new field; focus that rests on another control is left there.
    if (document.activeElement === document.body) focusComposer()
  }, [field.current])

  // The trailing space lets the person go on with the argument at once. The new draft wasn't
  // typed, so it also gets a new field with the caret at its end.
  function pick({ name, argument, needsArgument }: SlashCommand) {
    store.getState().setDraft(`/${name}${argument || needsArgument ? ' ' : ''}`)
    setMarked(0)
    focusComposer()
  }

  /** Whether the suggestions took the key. */
  function movesInCommands({ key, shiftKey }: KeyboardEvent): boolean {
    const command = commands[current]
    if (!command) return false
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      // Going up adds length - 1 instead of taking 1 away, because % gives a negative result for a
      // negative number. From 0 in a list of three, up gives (0 + 2) % 3 = 2, the last one.
      const step = key === 'ArrowDown' ? 1 : commands.length - 1
      setMarked((current + step) % commands.length)
      return true
    }
    if (key === 'Escape') {
      // Suggestions come from the draft, so emptying the draft is what closes them.
      store.getState().setDraft('')
      return true
    }
    // Tab and plain Enter pick the marked command. Shift+Enter is left to the field for a new
    // line.
    if (key !== 'Tab' && !(key === 'Enter' && !shiftKey)) return false
    // A command that is already typed in full and needs no argument isn't picked again, so this
    // Enter goes on to send it.
    if (key === 'Enter' && draft === `/${command.name}` && !command.needsArgument) return false
    pick(command)
    return true
  }

  function onKeyDown(event: KeyboardEvent) {
    // An input method's own keys.
    if (event.nativeEvent.isComposing) return
    // The suggestions come before sending: otherwise the Enter that picks a command would also
    // send the half-typed one.
    if (movesInCommands(event)) return event.preventDefault()
    if (event.key !== 'Enter' || event.shiftKey) return
    // Comes before the test for sending, so Enter adds no line break even when nothing can be
    // sent.
    event.preventDefault()
    const state = store.getState()
    if (!disabled && canSend(state)) void state.send(draft)
  }

  function onPaste(event: ClipboardEvent) {
    // With no files the event is left alone and the browser pastes the text itself.
    const files = pastedFiles(event.clipboardData)
    if (files.length === 0) return
    event.preventDefault()
    void store.getState().addAttachments(files)
  }

  const hint = replying ? `Message ${name}… It sends when the current reply finishes.` : `Message ${name}…`
  return (
    <>
      {commands.length > 0 && <CommandList id={listId} commands={commands} current={current} onPick={pick} />}
      <textarea
        key={field.current}
        ref={writeBehind}
        data-composer-field
        dir="auto"
        aria-label={`Message ${name}`}
        aria-autocomplete="list"
        aria-controls={commands.length > 0 ? listId : undefined}
        aria-activedescendant={commands.length > 0 ? `${listId}-${current}` : undefined}
        placeholder={disabled ? 'Connect to Letta to start' : hint}
        disabled={disabled}
        rows={1}
        value={draft}
        onChange={({ target }) => {
          // Must come before the store is told. The next render would otherwise take the typed
          // words for foreign ones and replace the field at every key.
          written.current = target.value
          store.getState().setDraft(target.value)
        }}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        className="field-sizing-content block max-h-[min(240px,30vh)] short:group-has-[section]/dock:max-h-[15vh] w-full resize-none bg-transparent mt-2 px-4 pt-1 pb-1 leading-normal outline-none placeholder-shown:[mask-image:linear-gradient(90deg,#000_calc(100%-48px),transparent)] placeholder:truncate placeholder:text-hint"
      />
    </>
  )
}
