// Requests about a companion's memory files and their history.

import { type Frame, type Handler, type Handlers, text } from '../requests.ts'
import type { Memory, MemoryEntry } from '../store/store.ts'
import { failureText } from '../system/failure-text.ts'

/** What goes into one frame of a large memory. */
const CHUNK_CHARACTERS = 1_000_000

/**
 * A field that is absent or holds something other than a string counts as not given, without an
 * error. An empty string is kept, so callers that care must test for it themselves.
 */
const optional = (frame: Frame, key: string) => (typeof frame[key] === 'string' ? (frame[key] as string) : undefined)

/**
 * Keeps the order of the entries and puts each whole into one part, so a single huge file makes a
 * part far over the limit. With no entries there is still one part with an empty list; without it
 * `serve` would have nothing to send and the client would get no reply.
 */
function chunks(entries: MemoryEntry[], first: object, each: object = {}): object[] {
  const parts: MemoryEntry[][] = [[]]
  let size = 0
  for (const entry of entries) {
    // The size is tested before adding, so a part closes only once it is already over the limit.
    // With files of 600,000, 600,000 and 10 characters, the first two share a part of 1,200,000
    // and the third opens the next.
    if (size > CHUNK_CHARACTERS) {
      parts.push([])
      size = 0
    }
    parts.at(-1)!.push(entry)
    size += entry.content.length
  }
  // `first` goes into part 0 alone; for the others the spread of `false` adds nothing.
  return parts.map((entries, index) => ({ entries, ...each, ...(index === 0 && first) }))
}

function list({ entries, ...sync }: Awaited<ReturnType<Memory['list']>>, each: object = {}): object[] {
  return chunks(entries, { memfs_enabled: true, ...sync }, each)
}

/** A refusal names the protocol too: a reply without it is that of a runtime which has no reviews. */
function reviewStep(step: (memory: Memory, frame: Frame) => Promise<object>): Handler {
  // A failure is returned, not thrown, so `serve` takes it for a result: it spreads these fields
  // after its own `success: true`, and the `success: false` here wins. Reading `agent_id` stands
  // inside the `try` so that a missing one is answered with the protocol too.
  return async ({ runtime, frame }) => {
    try {
      return { review_protocol: 1, result: await step(runtime.store.memory(text(frame, 'agent_id')), frame) }
    } catch (error) {
      return { review_protocol: 1, success: false, error: failureText(error) }
    }
  }
}

export const memoryRequests: Handlers = {
  read_memory_file: async ({ runtime, frame }) => ({
    content: await runtime.store.memory(text(frame, 'agent_id')).read(text(frame, 'path')),
  }),
  list_memory: async ({ runtime, frame }) =>
    list(await runtime.store.memory(text(frame, 'agent_id')).list(frame.history_excerpts === true)),
  async write_memory_file({ runtime, frame }) {
    const memory = runtime.store.memory(text(frame, 'agent_id'))
    // Null and absent stay apart on the way to the store: null arrives as null, a string as
    // itself, and anything else as undefined.
    const expected = frame.expected === null ? null : optional(frame, 'expected')
    await memory.write(text(frame, 'path'), text(frame, 'content'), optional(frame, 'commit_message'), expected)
    // An empty object still makes `serve` answer with success; null would leave the client
    // waiting.
    return {}
  },
  async delete_memory_file({ runtime, frame }) {
    const memory = runtime.store.memory(text(frame, 'agent_id'))
    await memory.delete(text(frame, 'path'), optional(frame, 'commit_message'))
    return {}
  },
  async memory_history({ runtime, frame }) {
    const path = optional(frame, 'file_path')
    // A limit that is missing, zero or not a number becomes 100, while "20" counts as 20. An empty
    // path is left out of the query.
    const query = { limit: Number(frame.limit) || 100, ...(path && { path }) }
    return { commits: await runtime.store.memory(text(frame, 'agent_id')).history(query) }
  },
  memory_file_at_ref: async ({ runtime, frame }) => ({
    content: await runtime.store.memory(text(frame, 'agent_id')).fileAt(text(frame, 'file_path'), text(frame, 'ref')),
  }),
  memory_commit_diff: async ({ runtime, frame }) => ({
    diff: await runtime.store.memory(text(frame, 'agent_id')).diff(text(frame, 'sha')),
  }),

  tallowmere_memory_status: async ({ runtime, frame }) => ({
    done: true,
    local_inspection: true,
    local_status: await runtime.store.memory(text(frame, 'agent_id')).status(),
  }),
  async tallowmere_memory_review_recover({ runtime, frame }) {
    await runtime.store.memory(text(frame, 'agent_id')).recoverReview()
    return {}
  },
  tallowmere_memory_local_overview: async ({ runtime, frame }) =>
    list(await runtime.store.memory(text(frame, 'agent_id')).listLocal(frame.history_excerpts === true), {
      local_overview: true,
    }),
  tallowmere_memory_review_inventory: reviewStep(memory => memory.reviewInventory()),
  tallowmere_memory_review_propose: reviewStep((memory, frame) =>
    memory.reviewPropose(text(frame, 'token'), frame.paths as string[]),
  ),
  tallowmere_memory_review_apply: reviewStep((memory, frame) => memory.reviewApply(text(frame, 'token'))),
  tallowmere_memory_review_outcome: reviewStep((memory, frame) => memory.reviewOutcome(text(frame, 'token'))),
}
