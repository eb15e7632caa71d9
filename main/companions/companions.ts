// The person's companions: made, changed and deleted here. They are listed and described in the files beside this one.
import type { AgentRecord, NewAgent as NewAgentRecord } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { describeError } from '../../bridge/describe-error.ts'
import type { AgentDetails, AgentSummary, ModelSummary } from '../../bridge/records/agents.ts'
import { Refusal } from '../../bridge/refusal.ts'
import type { AgentUpdate, CreatedAgent, NewAgent } from '../../bridge/requests/agents.ts'
import type { Live } from '../live/live.ts'
import { effectiveContextWindow, toAgentSummary } from './agent-record.ts'
import { removeLocalAgentFiles } from './local-agent-files.ts'
import { isLocalRuntime, settleLocalModel, showInMainChat } from './local-models.ts'
import { handleForModel, localModelFields } from './model-choice.ts'
import { patientCreation } from './slow-creation.ts'
import { startsFresh } from './starts-fresh.ts'

/**
 * What the class below needs from elsewhere in the program. deleteAgent awaits stopBeforeRemoval
 * without a catch, so a rejection there would end the deletion before the record goes. Bots that
 * can't be switched off are reported in the result instead.
 */
export interface CompanionServices {
  /** Where the runtime has its `.letta` folder. */
  runtimeHome(): string
  /** Ends whatever runs in a chat that is about to go; never fails. */
  stopBeforeRemoval(chatId: string): Promise<void>
  /** Switches off the bots of a companion that is gone. */
  stopBotsForAgent(agentId: string): Promise<{ failed: { accountId: string; error: string }[] }>
  /** The connected models. */
  listModels(): Promise<ModelSummary[]>
  /**
   * Has to reject when the file isn't written: createAgent learns of a failure in no other way.
   */
  writeMemoryFile(agentId: string, path: string, content: string): Promise<void>
}

/**
 * No client is kept in a field. Methods ask ensureClient when they need one, because the
 * connection may be replaced between two calls.
 */
export class Companions {
  readonly #live: Live
  readonly #services: CompanionServices

  constructor(live: Live, services: CompanionServices) {
    this.#live = live
    this.#services = services
  }

  async getAgent(agentId: string): Promise<AgentDetails> {
    const agent = await this.#retrieve(agentId)
    return {
      ...toAgentSummary(this.#live, agent),
      system: agent.system ?? null,
      contextWindow: effectiveContextWindow(agent),
    }
  }

  /** The new companion is also the selected one. What fails after its creation leaves it there. */
  async createAgent(input: NewAgent): Promise<CreatedAgent> {
    const { settings, clock } = this.#live
    await this.#live.connection.ensureClient()
    // Marks the account for which the companion is made. It is compared again while creating and
    // before the new id is stored.
    const account = settings.getSettings().connectionRevision
    const models = await this.#models()
    // patientCreation gets a function instead of a client. Each time it asks for one the revision
    // is compared, so a change of account during the wait ends in an error and not in a companion
    // under the wrong account.
    const create = await patientCreation(async () => {
      const client = await this.#live.connection.ensureClient()
      if (settings.getSettings().connectionRevision === account) return client
      throw new Error('Another account is connected now.')
    }, clock)
    // A blank name becomes "My agent" and a blank prompt is left out, while any other prompt goes
    // untrimmed. A model that isn't in the list is sent as it was given, which leaves the decision
    // to the backend.
    const fields = {
      name: input.name.trim() || 'My agent',
      model: input.model ? (handleForModel(models, input.model) ?? input.model) : undefined,
      memory: input.coreMemory,
      systemPrompt: input.systemPrompt?.trim() ? input.systemPrompt : undefined,
    }
    const { id, model } = await createWithKnownModel(create, fields)
    // After a change of account the id would mean nothing to the new one, so the selection stays
    // as it was.
    if (settings.getSettings().connectionRevision === account) settings.setAgentId(id)
    // The connection may be another one since the creation.
    const client = await this.#live.connection.ensureClient()

    // With an accepted model, it is remembered as the last one used here. Without one,
    // settleLocalModel picks a connected model or marks the companion as waiting; its failure is
    // only logged, because the companion already exists.
    if (await isLocalRuntime(this.#live)) {
      if (model) settings.noteLocalModel(model)
      if (!model) {
        await settleLocalModel(this.#live, id, models).catch(error => {
          console.warn(`[agents] could not check ${fields.name}'s model: ${describeError(error)}`)
        })
      }
    }
    // What was asked for may say more than the handle, such as how much to reason.
    const isDropped = fields.model !== undefined && model === undefined
    // A tier's id such as "m-high" was turned into the handle "p/m" for the creation, so its
    // effort is still missing and is stored now. If "p/m" itself was asked for, nothing is left to
    // do. A model that was refused isn't tried again.
    if (input.model && input.model !== fields.model && !isDropped) {
      try {
        await client.agents.update(id, await this.#modelFields(input.model, id))
      } catch (error) {
        console.warn(`[agents] default model ${input.model} not applied: ${describeError(error)}`)
      }
    }
    await this.#writeStartingMemory(id, input)
    // Read again because the steps above may have changed the model since the creation.
    const made = toAgentSummary(this.#live, await client.agents.retrieve(id))
    if (!isDropped) return made
    const notice = `${fields.model} wasn't accepted, so ${fields.name} was created without it. You can pick a model in the chat.`
    return { ...made, notice }
  }

  /**
   * Writes one file after the other and stops at the first failure, so later files aren't tried.
   * The refusal carries the outcome "done" because the companion exists by then.
   */
  async #writeStartingMemory(agentId: string, { name, memory = [] }: NewAgent): Promise<void> {
    for (const { path, content } of memory) {
      await this.#services.writeMemoryFile(agentId, path, content).catch(error => {
        throw new Refusal(
          `${name.trim() || 'The agent'} was created, but its memory file ${path} couldn't be written: ${describeError(error)}. You can add it in Memory → Files.`,
          { outcome: 'done' },
        )
      })
    }
  }

  async updateAgent(agentId: string, update: AgentUpdate): Promise<AgentSummary> {
    const live = this.#live
    const { name, description, model, system, contextWindowLimit } = update
    const client = await live.connection.ensureClient()
    // Resolved before anything is changed: a model that isn't available throws here and leaves the
    // companion as it was.
    const modelFields = model ? await this.#modelFields(model, agentId) : undefined
    const changesContext = Boolean(model) || contextWindowLimit !== undefined || system !== undefined
    // Before and after: a reading that began meanwhile may have seen either state.
    if (changesContext) live.reviseContext(agentId)
    // Only fields that were given are sent. A blank name keeps the old one, whereas a blank
    // description is sent as an empty text and replaces the old one.
    const agent = await client.agents.update(agentId, {
      ...(name?.trim() && { name: name.trim() }),
      ...(description !== undefined && { description: description.trim() }),
      ...modelFields,
      ...(system !== undefined && { system }),
      ...(contextWindowLimit !== undefined && { contextWindowLimit }),
    })
    const summary = toAgentSummary(live, agent)
    // A model chosen by hand ends the wait for a connected one, and the main chat has to show it
    // too.
    if (modelFields) {
      live.settings.setAwaitingModel(agentId, false)
      if (live.settings.getConnectionConfig().backend === 'local') live.settings.noteLocalModel(modelFields.model!)
      showInMainChat(live, summary)
    }
    if (changesContext) this.#publishContextWindow(agent)
    return summary
  }

  /**
   * A runtime elsewhere gets the choice unchanged. A local one gets a handle, with an effort if
   * the choice was a tier's id. When the list of models is empty, a value with a slash still
   * passes as a handle and any other throws.
   */
  async #modelFields(model: string, agentId: string) {
    if (!(await isLocalRuntime(this.#live))) return { model }
    const models = await this.#models()
    const fields = localModelFields(models, model)
    if (fields?.modelSettings) return fields
    if (fields) {
      // The effort of the model before stays only where the new one knows it.
      const { effort } = toAgentSummary(this.#live, await this.#retrieve(agentId))
      // With "high" stored and a new model that offers only "low" and "medium", the effort is
      // reset to null. A model missing from the list counts as having no tiers, so a stored effort
      // is reset there as well.
      const { reasoning = [] } = models.find(({ handle }) => handle === fields.model) ?? {}
      const isKnown = effort === null || reasoning.some(tier => tier.effort === effort)
      return isKnown ? fields : { ...fields, modelSettings: { reasoning: { reasoning_effort: null } } }
    }
    throw new Error(
      "That model isn't available on this computer right now. Check its provider in Settings → Models, then pick it again.",
    )
  }

  /**
   * Tells every known chat of the companion its new window. A chat's own limit goes before the
   * inherited one, and the token count is sent as null.
   */
  #publishContextWindow(agent: AgentRecord): void {
    const live = this.#live
    live.reviseContext(agent.id)
    live.agentContextWindow.set(agent.id, effectiveContextWindow(agent))
    for (const chat of live.conversations.values()) {
      if (chat.agentId !== agent.id) continue
      const contextWindow = chat.contextWindowLimit ?? live.inheritedWindow(chat)
      live.publishUsage(chat.id, { contextTokens: null, contextWindow })
    }
  }

  /** Gives a notice when some of the companion's files couldn't be removed from this computer. */
  async deleteAgent(agentId: string): Promise<{ notice: string } | undefined> {
    const live = this.#live
    const { settings } = live
    const client = await live.connection.ensureClient()
    // Copied into an array first, as the loop deletes from the same map. Each chat is stopped
    // before it is forgotten.
    for (const chat of [...live.conversations.values()].filter(chat => chat.agentId === agentId)) {
      await this.#services.stopBeforeRemoval(chat.id)
      live.conversations.delete(chat.id)
      startsFresh(live, chat.id)
    }
    live.helpers.forgetHelpers(mainChatId(agentId))
    // Both the configured backend and the runtime itself must say local; otherwise no files on
    // this computer are touched.
    const hasLocalFiles = settings.getConnectionConfig().backend === 'local' && (await isLocalRuntime(live))
    await client.agents.delete(agentId)

    // Bots, selection and files follow only once the record is deleted, so a deletion that the
    // backend refuses leaves them alone.
    const bots = settings.channelsUsed() ? await this.#services.stopBotsForAgent(agentId) : undefined
    for (const { accountId, error } of bots?.failed ?? []) {
      console.warn(`[channels] could not switch off ${accountId} for a deleted companion: ${error}`)
    }
    settings.setAwaitingModel(agentId, false)
    if (settings.getSettings().agentId === agentId) settings.setAgentId(null)
    const left = hasLocalFiles ? await removeLocalAgentFiles(agentId, this.#services.runtimeHome()) : []
    if (left.length === 0) return undefined
    return {
      notice: `The companion was deleted, but some of its files couldn't be removed (they may be open in another program). You can delete them yourself: ${left.join(', ')}`,
    }
  }

  async #retrieve(agentId: string): Promise<AgentRecord> {
    return (await this.#live.connection.ensureClient()).agents.retrieve(agentId)
  }

  /**
   * A list that can't be read counts as empty, so creating a companion doesn't depend on it.
   */
  #models(): Promise<ModelSummary[]> {
    return this.#services.listModels().catch(() => [])
  }
}

/** A model that the backend doesn't know is left out; the answer tells with which one the companion was made. */
async function createWithKnownModel(
  create: (fields: NewAgentRecord) => Promise<string>,
  fields: NewAgentRecord,
): Promise<{ id: string; model?: string }> {
  const { model, name } = fields
  try {
    return { id: await create(fields), model }
  } catch (error) {
    // Only a refusal of the model leads to a second attempt. Any other error is passed on.
    if (!model || !/unknown model/i.test(describeError(error))) throw error
    console.warn(`[agents] model ${model} wasn't accepted when creating ${name}; created without one`)
    // The result has no model, by which createAgent recognises that the wanted one was dropped.
    return { id: await create({ ...fields, model: undefined }) }
  }
}
