// What stands before a tool call: its arguments are read, its paths made whole, and whoever may has to permit it.
import { unlessAborted } from '../../../../ground/unless-aborted.ts'
import { type ModelEvent, UNREADABLE } from '../../models/model.ts'
import type { ApprovalDecision } from '../../protocol/requests.ts'
import type { ToolCallPart } from '../../store/store.ts'
import { failureText } from '../../system/failure-text.ts'
import { type KnownInput, knownInput } from '../../tools/arguments.ts'
import { withoutVariables } from '../../tools/places.ts'
import type { Input, Tool, ToolContext, ToolResult } from '../../tools/tool.ts'
import type { PlaceInOrder } from './call-order.ts'
import { CHANNEL_TOOL } from './channel-tool.ts'
import { placesMeant } from './named-places.ts'

/** Whose model makes the calls. */
export interface Caller {
  tools: Tool[]
  signal: AbortSignal
  contextFor(call: ToolCallPart): ToolContext
  /**
   * Null: the call may run as it is. `asksAnyway` for calls that need a permission whatever they do. `hasAsked` is told as
   * soon as the person is asked.
   */
  permit(
    tool: Tool,
    call: ToolCallPart,
    context: ToolContext,
    asksAnyway: boolean,
    hasAsked: () => void,
  ): Promise<ApprovalDecision | null>
}

export interface ReadyCall {
  tool: Tool
  input: Input
  context: ToolContext
  note: string | null
}

export type Refusal = ToolResult & { endsTurn?: boolean }

/** Gives the result of a call that isn't to run. */
export async function readyCall(
  caller: Caller,
  call: ToolCallPart,
  given: Extract<ModelEvent, { type: 'toolCall' }> | undefined,
  { reached, mayAsk, hasAsked }: PlaceInOrder,
): Promise<ReadyCall | Refusal> {
  if (call.arguments[UNREADABLE]) return failed(`The arguments can’t be read: ${call.arguments[UNREADABLE]}`)
  const found = caller.tools.find(({ name }) => name === call.name)
  const tool: Tool | undefined = given?.result
    ? { ...standIn(call.name, given.result), kind: found?.kind ?? 'look' }
    : found
  if (!tool) return failed(`There is no tool named "${call.name}".${otherName(caller.tools, call.name)}`)
  const context = caller.contextFor(call)
  let known: KnownInput
  try {
    known = knownInput(tool, call.arguments)
    if (!given?.result) {
      await refuseSecretNames(tool, known.input, context)
      known.input = await withWholePaths(tool, known.input, context)
    }
  } catch (error) {
    return failed(failureText(error))
  }
  // Where its paths lead may be changed by the calls before it, and the program looks for itself.
  if (tool.changesFiles === true) {
    // Those behind it ask meanwhile.
    hasAsked()
    await unlessAborted(reached, caller.signal)
  }
  await unlessAborted(mayAsk, caller.signal)
  const leadsTo = () => placesMeant(tool, known.input, context)
  const asked = leadsTo()
  const decision =
    given?.result && !given.asks
      ? null
      : await caller.permit(tool, { ...call, arguments: known.input }, context, given?.asks === true, hasAsked)
  hasAsked()
  if (decision?.behavior === 'deny')
    return { ...failed(decision.message || 'Denied by the user.'), endsTurn: decision.interrupt === true }
  await unlessAborted(reached, caller.signal)
  caller.signal.throwIfAborted()
  if (decision?.updated_input) return { tool, context, input: decision.updated_input, note: null }
  if (leadsTo() !== asked) return failed(`${asked} leads elsewhere by now. Nothing was done; call it again.`)
  return { tool, context, ...known }
}

/** Small models write "bash" or "functions.Bash". */
function otherName(tools: Tool[], name: string): string {
  const meant = tools.find(tool => {
    const [before, after] = name.toLowerCase().split(tool.name.toLowerCase())
    return after === '' && !/[a-z\d]$/.test(before!)
  })
  return meant ? ` Did you mean "${meant.name}"?` : ''
}

/** These say something to the person themselves, as those of an application may. */
export const SPEAKS = [CHANNEL_TOOL, 'AskUserQuestion', 'ask_user_question']

/** What it reads and writes doesn't go through the runtime's own tools for files. */
const isElsewhere = ({ kind }: Tool) => kind === 'run' || kind === 'client'

/** Such a tool would write a secret's name where its value belongs. */
async function refuseSecretNames(tool: Tool, input: Input, context: ToolContext): Promise<void> {
  if (!isElsewhere(tool) || SPEAKS.includes(tool.name)) return
  const counting = Object.entries(input).filter(([argument]) => !tool.besides?.includes(argument))
  const secrets = await context.secrets()
  secrets.refuseNames(JSON.stringify(counting))
}

/** A command may have shown a folder under a secret's name. */
async function withWholePaths(tool: Tool, input: Input, context: ToolContext): Promise<Input> {
  if (!tool.path) return input
  const secrets = await context.secrets()
  const isPattern = (argument: string) => argument === (tool.name === 'Glob' ? 'pattern' : 'glob')
  const whole = Object.entries(input).map(([argument, value]) => {
    if (typeof value !== 'string') return [argument, value]
    if (isPattern(argument)) return [argument, secrets.restorePattern(value)]
    return [
      argument,
      /^(?:file_path|path)$/.test(argument) ? secrets.restorePath(withoutVariables(value, context)) : value,
    ]
  })
  return Object.fromEntries(whole)
}

/** Their results name files, which are to be found by these names. What they tell of a file's text is hidden already. */
const LISTS = ['Glob', 'Grep', 'LS']

/** The memory's tools hide nothing: what stands there was put there to be known. */
export function hidesSecrets(tool: Tool, call: ToolCallPart, { isError }: ToolResult): boolean {
  if (isElsewhere(tool)) return true
  // A result names the path, of which the model had written a part as it was shown.
  const isNew = tool.path !== undefined && JSON.stringify(call.arguments).includes('[secret ')
  return isNew && (isError === true || !LISTS.includes(tool.name))
}

export const failed = (text: string): ToolResult => ({ content: [{ type: 'text', text }], isError: true })

/** A tool that the model's own side has already run. */
const standIn = (name: string, { text, isError }: { text: string; isError: boolean }): Tool => ({
  name,
  description: '',
  parameters: {},
  kind: 'look',
  run: async () => ({ content: [{ type: 'text', text }], isError }),
})
