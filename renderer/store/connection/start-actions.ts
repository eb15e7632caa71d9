// The first reads, and which companion is selected.

import type { AgentSummary } from '../../../bridge/records/agents.ts'
import type { ConnectionState } from '../../../bridge/records/connection.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { StartActions } from '../actions.ts'
import { wantsHistory } from '../history/history-page.ts'
import { isReady } from '../sending/queue-holds.ts'
import { NEWLY_SELECTED } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { backendKey, resetIdentity } from './backend-identity.ts'
import { loadRetry } from './load-retry.ts'

/**
 * The model list gets a single second try after this wait, unlike the companion list, which
 * loadRetry keeps asking for.
 */
const MODEL_RETRY_MS = 3000

/**
 * The fallback covers both a connection that isn't ready and a ready one that names no work.
 */
const workOf = (connection: ConnectionState) => (connection.status === 'ready' && connection.atWork) || []

const resultOf = <Value>(read: PromiseSettledResult<Value>, otherwise: Value | null) =>
  read.status === 'fulfilled' ? read.value : otherwise

/**
 * bootstrap makes the first reads and hands the connection on as an event. refreshAgents reads the
 * companions and passes them to settleSelection, which either refreshes the selected one or calls
 * selectAgent. Answers are checked against the epoch or companion they were asked for, since
 * either may change during an await.
 */
export function startActions(tools: StoreTools): StartActions {
  const { bridge, clock, get, set, chat, changeChat, sameEpoch, sameCompanion, unsent } = tools
  // The action is looked up when the timer fires, as it doesn't exist yet at this point.
  const retry = loadRetry(tools, () => void get().refreshAgents())
  /** A choice that the main process doesn't remember yet. */
  let unsavedChoice: string | null = null

  async function readModels(mayRetry = true) {
    const current = sameEpoch()
    try {
      const models = await bridge.listModels()
      if (current()) set({ models })
    } catch {
      if (!mayRetry) return
      clock.after(MODEL_RETRY_MS, () => {
        // The epoch is asked again after the wait, so that a retry never reads for a connection
        // that has been replaced.
        if (current()) void readModels(false)
      })
    }
  }

  /** What a lost connection may have cut short is read again. */
  async function refreshSelected() {
    void get().loadHistoryVolumes()
    void get().refreshChatPreferences()
    await get().refreshConversations()
    // Read only after the await, because another chat may have been opened meanwhile.
    const { activeId } = get()
    if (!activeId) return
    void get().refreshExecution(activeId)
    void get().loadChatCommands(activeId)
    // wantsHistory decides only whether the read is quiet; the messages are read either way.
    void get().loadHistory(activeId, { quiet: !wantsHistory(chat(activeId)) })
  }

  /** At once, since what comes after this answer comes as events. */
  function showWork(connection: ConnectionState) {
    for (const { conversationId, running, activity, activityPhase, approvals, helpers } of workOf(connection)) {
      // Stands before the skip, since helpers may be at work in a chat whose own turn isn't
      // running.
      if (helpers > 0) changeChat(conversationId, { helpersAtWork: helpers })
      if (!running) continue
      const { handleEvent } = get()
      // The start must come first: it sets the activity to 'Starting', which the next event
      // replaces with the real one.
      handleEvent({ type: 'turn.started', conversationId })
      handleEvent({ type: 'turn.activity', conversationId, activity, ...(activityPhase && { phase: activityPhase }) })
      for (const request of approvals) handleEvent({ type: 'approval.requested', conversationId, request })
    }
    return connection
  }

  async function settleSelection(agents: AgentSummary[]) {
    const { agentId, settings } = get()
    const listed = (id: string | null | undefined) => agents.find(agent => agent.id === id)
    // With 'bert' unsaved and 'anna' stored, bert is chosen; once bert is gone from the list,
    // anna. If neither is listed, the first unlocked companion follows, then the first of all, and
    // an empty list gives undefined.
    const chosen =
      listed(unsavedChoice) ?? listed(settings?.agentId) ?? agents.find(({ locked }) => !locked) ?? agents[0]
    if (!chosen) {
      // No read will follow without a companion, so the conversations count as loaded here.
      set({ ...NEWLY_SELECTED, agentId: null, conversationsLoaded: true })
    } else if (chosen.id === agentId) await refreshSelected()
    else await get().selectAgent(chosen.id)
  }

  return {
    async bootstrap() {
      const before = get()
      // Kept apart from the reads below, so that its failure becomes null and is never thrown at
      // the end.
      const serviceRead = bridge.getChannelServiceStatus().catch(() => null)
      const reads = await Promise.allSettled([
        bridge.getSettings(),
        bridge.getConnection().then(showWork),
        bridge.getUpdateReady(),
        bridge.getLooks(),
      ])
      const [settings, connection, updateReady, looks] = reads
      const channelService = await serviceRead
      // What was pushed meanwhile is newer than what was read.
      set(state => ({
        settings: state.settings === before.settings ? resultOf(settings, state.settings) : state.settings,
        updateReady: state.updateReady ?? resultOf(updateReady, null),
        looks: state.looks ?? resultOf(looks, null),
        channelService:
          channelService && (state.channelService?.revision ?? -1) <= channelService.revision
            ? channelService
            : state.channelService,
      }))
      if (connection.status === 'fulfilled') {
        const { work = [], ...state } = connection.value
        // The work is adopted even when a pushed connection has overtaken the one that was read.
        get().adoptWork(work)
        if (!get().connection) get().handleEvent({ type: 'connection', state })
      }
      // The window works with what it has, and the person is told of the rest.
      const failed = reads.find(read => read.status === 'rejected')
      if (failed) throw failed.reason
    },

    async refreshAgents() {
      let current = sameEpoch()
      const settingsBefore = get().settings
      try {
        const [agents, read] = await Promise.all([bridge.listAgents(), bridge.getSettings(), unsent.restored])
        const { backendIdentity, connection, settings: held } = get()
        if (!current() || connection?.status !== 'ready') return
        // A settings object that was replaced during the read is newer than the answer and wins.
        const settings = held && held !== settingsBefore ? held : read
        const identity = backendKey(settings)
        // A null identity means that none is held yet, so it is taken on without a reset.
        if (backendIdentity !== null && backendIdentity !== identity) {
          resetIdentity(tools, identity, settings)
          // Taken anew, since the reset may end the epoch of the first check, which the catch
          // below still asks.
          current = sameEpoch()
        }
        retry.succeeded()
        set(state => ({
          agents,
          agentsLoaded: true,
          settings,
          backendIdentity: identity,
          ...unsent.bringBack(state, agents),
        }))
        // What no hold keeps back has waited for the connection alone.
        get().flushQueues()
        void readModels()
        if (connection.providers) void get().loadProviders()
        await settleSelection(agents)
      } catch (error) {
        // The epoch is checked first, so a failure from an old one neither counts nor starts a
        // timer.
        const isNews = current() && retry.failed()
        if (!isNews) return
        // Reconnect stands in the sidebar only without a connection; with one, the list is asked for until it comes.
        const next = isReady(get())
          ? 'Tallowmere tries again by itself.'
          : 'Press Reconnect in the sidebar, or restart Tallowmere.'
        set({ notice: `Your companions couldn't be loaded: ${messageOf(error)} ${next}` })
      }
    },

    async relistAgents() {
      const current = sameEpoch()
      const agents = await bridge.listAgents().catch(() => null)
      if (!agents || !current() || get().connection?.status !== 'ready') return
      // While the selected companion is still listed, the list alone is replaced and nothing else
      // is read again.
      if (agents.some(({ id }) => id === get().agentId)) set({ agents })
      else await get().refreshAgents()
    },

    followStoredSelection() {
      // Cleared first, or settleSelection would prefer it to the stored id.
      unsavedChoice = null
      return get().refreshAgents()
    },

    async selectAgent(agentId) {
      const sameAccount = sameEpoch()
      unsavedChoice = agentId
      set({ ...NEWLY_SELECTED, agentId })
      // Taken after the set above, so that it holds for the new companion and not for the last
      // one.
      const current = sameCompanion()
      void get().loadHistoryVolumes()
      void get().refreshChatPreferences()
      void bridge.updateSettings({ agentId }).then(
        settings => {
          // A later choice may have been made during the save, and that one must stay.
          if (unsavedChoice === agentId) unsavedChoice = null
          if (sameAccount()) set({ settings })
        },
        () => {},
      )
      try {
        const conversations = await bridge.listConversations(agentId)
        if (current()) set({ conversations, conversationsLoaded: true })
      } catch (error) {
        if (current()) set({ conversationsLoaded: true, notice: messageOf(error) })
      }
    },
  }
}
