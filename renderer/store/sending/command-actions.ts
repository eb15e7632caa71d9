/*
 * Decides what a typed slash command does, runs it through the bridge and brings the chat to rest
 * afterwards. `enterCommand` refuses with a notice what can't run, answers `/remember` with a
 * message to send, opens a chat for `/new`, and hands the rest to `runCommand` or `runModCommand`,
 * which share `run`. `run` keeps the chat marked as running while the bridge works, then resets
 * it, reads its history and sends the queue on. Checks taken before the wait decide how much of
 * that still applies.
 */
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { CommandResult } from '../../../bridge/requests/commands.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { CommandActions } from '../actions.ts'
import { backToComposer, clearComposer, composerKey } from '../composer/composer.ts'
import type { StoreTools } from '../store-tools.ts'
import { IDLE, queueAfterWork } from '../turn-end.ts'
import { isDeliveryHeld, isHeld, isReady } from './queue-holds.ts'
import {
  findCommand,
  mayStillRun,
  rememberMessage,
  resultNotice,
  unknownCommandNotice,
  withModCommands,
} from './slash-commands.ts'

interface Run {
  name: string
  isMod: boolean
  /** Put back when the command fails: into the chat's composer, or where it was typed. */
  typed: string
  /**
   * When false, as for `compactConversation`, the composer is neither cleared before the command
   * nor filled again after a failure.
   */
  fromComposer: boolean
  ask(conversationId: string): Promise<CommandResult>
}

export function commandActions(tools: StoreTools): CommandActions {
  const { bridge, get, set, chat, changeChat, sameEpoch, sameCompanion } = tools
  const notice = (notice: string | { done: string }) => set({ notice })
  const refused = async (reason: string) => notice(reason)
  const isCloud = () => get().settings?.backend === 'cloud'

  async function run({ name, isMod, typed, fromComposer, ask }: Run) {
    const { activeId, agentId, backendIdentity } = get()
    const id = activeId ?? (agentId && mainChatId(agentId))
    if (!id) return notice('Open a chat first.')
    if (!isMod && chat(id).execution?.followsOwner && !(name === 'recompile' && isCloud())) {
      return notice('Run slash commands in the destination runtime. Nothing ran on this desktop.')
    }
    if (chat(id).running) return notice("The agent is still working. Try the command when it's done.")
    // Both checks must be made before the first wait, as they compare with the state of this
    // moment. `sameOne` guards changes to the chat and its queue, `current` what is shown or read
    // for the selected companion.
    const sameOne = sameEpoch()
    const current = sameCompanion()
    const composer = composerKey(get())
    if (fromComposer) set(state => clearComposer(state, composer))
    // First, so that the history read by it can't take the command for ended.
    if (!activeId) get().openChat(id)
    changeChat(id, { ...IDLE, running: true, error: null, activity: `Running /${name}` })

    // Stays false when `ask` throws, so a refused command does not hold the queue as a failed one.
    let stillRuns = false
    try {
      const result = await ask(id)
      stillRuns = mayStillRun(result)
      const told = resultNotice(name, result, isMod)
      // Who has pressed Stop needn't be told of it.
      const isNews = result.success || result.uncertain || !chat(id).stopRequested
      if (told && isNews && current()) notice(result.success && !stillRuns ? { done: told } : told)
    } catch (error) {
      if (current()) notice(messageOf(error))
      if (fromComposer && get().backendIdentity === backendIdentity) {
        set(({ drafts }) => {
          // The chat's own composer is tried first, then the one typed in. With no chat open these
          // differ, such as `main:anna` and `new:anna`. If both hold text, the command is dropped
          // and no draft is lost.
          const free = [id, composer].find(key => !drafts[key])
          return free ? { drafts: { ...drafts, [free]: typed } } : {}
        })
      }
    }
    if (!sameOne()) return
    changeChat(id, held => ({ ...IDLE, ...queueAfterWork(held, { failed: stillRuns }) }))
    // Awaited before the flush, so the page is read before a queued message starts the next turn.
    // The checks are asked again below because things may change during the wait.
    if (current()) await get().loadHistory(id)
    if (current()) {
      if (isMod || (name === 'reload' && !stillRuns)) void get().loadChatCommands(id)
      if (get().view === 'memory') void get().loadMemory()
    }
    if (sameOne()) get().flushQueue(id)
  }

  return {
    enterCommand({ name, args }, typed) {
      const state = get()
      const key = composerKey(state)
      const ready = isReady(state)
      // A chat that is held, though not by its delivery, lacks only a destination; `/recompile`
      // may pass that hold on the cloud backend.
      const onlyNeedsDestination = !isDeliveryHeld(chat(key), ready)
      if (isHeld(chat(key), ready) && !(name === 'recompile' && isCloud() && onlyNeedsDestination)) {
        return refused('Commands cannot run while delivery is held. Your draft is kept here.')
      }
      const catalog = state.activeId ? state.chatCommands[state.activeId] : undefined
      const command = findCommand(name, withModCommands(catalog?.commands ?? []))
      if (!command) return refused(unknownCommandNotice(name, catalog !== undefined && !catalog.error))
      if (command.needsArgument && !args) return refused(`Type what to ${command.name} after /${command.name}.`)
      if (command.name === 'remember') return rememberMessage(args)
      if (command.mod) return get().runModCommand(command.name, args, typed)
      if (command.runtime) return get().runCommand(command.runtime, args, typed)
      // Only `/new` gets this far. The old composer is cleared under the key taken earlier,
      // because opening the new chat changes what `composerKey` returns.
      set(clearComposer(state, key))
      get().openChat(null)
      // What was written behind it begins that chat.
      if (args) set(state => backToComposer(state, composerKey(state), { text: args, attachments: [] }))
      return Promise.resolve()
    },

    runCommand: (command, args, typed, fromComposer = true) =>
      run({
        name: command,
        isMod: false,
        typed,
        fromComposer,
        ask: id => bridge.runCommand(id, command, args),
      }),

    runModCommand: (id, args, typed) =>
      run({
        name: id,
        isMod: true,
        typed,
        fromComposer: true,
        ask: conversationId => bridge.runChatCommand(conversationId, id, args),
      }),

    async compactConversation(id) {
      get().openChat(id)
      await get().runCommand('compact', '', '/compact', false)
    },

    async loadChatCommands(id) {
      const { agentId } = get()
      if (!isReady(get())) return
      const current = sameCompanion()
      const list = await bridge.listChatCommands(id).catch(error => ({
        agentId: agentId ?? '',
        conversationId: id,
        commands: [],
        error: messageOf(error),
      }))
      // A list that arrives after the companion was changed is dropped, so it can't be stored
      // among another's.
      if (!current() || list.agentId !== (agentId ?? '')) return
      set(({ chatCommands }) => ({ chatCommands: { ...chatCommands, [id]: list } }))
    },
  }
}
