// The ways to a new skill beside the collection: a link, or the companion's own writing.
import type { ComponentProps, ReactNode } from 'react'
import { buildValues } from '../../bridge/build-values.ts'
import { draftKey } from '../store/kept-drafts.ts'
import { useAppStore, useStoreApi } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { ChoiceList } from '../ui/forms/choice-list.tsx'
import { Field } from '../ui/forms/field.tsx'
import { useKeptText } from '../ui/use-kept-form.ts'
import type { SkillsSession } from './use-skills.ts'

/**
 * `as const` keeps the values as the literals "agent" and "computer", so a choice is typed as one
 * of these two and not as any string.
 */
const TARGETS = [
  { value: 'agent', label: 'For this agent (kept in its memory)' },
  { value: 'computer', label: 'For all agents on this computer' },
] as const

export function TargetChoice({ session: { target, setTarget } }: { session: SkillsSession }) {
  const isLocal = useAppStore(({ connection }) => connection?.status === 'ready' && connection.backend === 'local')
  // The whole computer is on offer only while a local runtime is connected. When connecting, or
  // when ready with another backend, the agent is the one choice left.
  const options = TARGETS.filter(({ value }) => value === 'agent' || isLocal)
  return <ChoiceList label="Who gets it" quietLabel options={options} value={target} onChange={setTarget} />
}

export function FromLink({ session: { busy, install } }: { session: SkillsSession }) {
  const agentId = useAppStore(state => state.agentId)
  // The link is kept under a key with the agent's id, so each agent has an unfinished link of its
  // own.
  const { text: url, write, clear } = useKeptText(draftKey('skill-link', agentId))
  const canAdd = url.trim() !== '' && busy === null
  async function add() {
    // `canAdd` is checked here too, because the form's submit calls this directly. The field is
    // emptied only when `install` reports success, so a link that failed stays and can be
    // corrected. The 'url' given here is also what `busy` is compared with for the button below.
    if (canAdd && (await install('url', { url: url.trim() }))) clear()
  }
  return (
    <FieldWithButton
      label="From a GitHub link"
      placeholder={`${buildValues.githubSiteUrl}/owner/repo/tree/main/path-to-skill`}
      hint="A folder with a SKILL.md. Only add skills from people you trust: a skill can run commands."
      spellCheck={false}
      value={url}
      onChange={event => write(event.target.value)}
      onEnter={add}
    >
      <Button type="submit" disabled={!canAdd} busy={busy === 'url'}>
        Add
      </Button>
    </FieldWithButton>
  )
}

/**
 * Builds the message to the companion, with a blank line between its parts. The idea "plan my
 * week" becomes the second part: "What it should help with: plan my week".
 */
const request = (idea: string) =>
  [
    'Please create a new skill for yourself.',
    `What it should help with: ${idea}`,
    "Put it in your memory as skills/<short-name>/SKILL.md, starting with frontmatter that has a name and a one-line description of when to use it, then clear step-by-step instructions. Add helper files next to it only if they're really needed.",
    "If the skill needs a script or a program, say which. If you write a script, run it once to check it works, and if you can't test it, tell me plainly rather than guessing.",
    'Tell me briefly what you made.',
  ].join('\n\n')

export function AskCompanion({ name }: { name: string }) {
  const store = useStoreApi()
  const agentId = useAppStore(state => state.agentId)
  const { text: idea, write, clear } = useKeptText(draftKey('skill-idea', agentId))
  function askAgent() {
    // Read from the store at the press, so the component needn't render again whenever a
    // conversation changes.
    const { conversations, openChat, sendAlone } = store.getState()
    const mainChat = conversations.find(({ main }) => main)
    // Without a main chat, or with only spaces typed, nothing is sent and the text stays.
    if (!mainChat || idea.trim() === '') return
    // `sendAlone` is given the text but no chat, so the main chat is opened before it. Clearing
    // the draft in between loses nothing: `idea` is still the text of this render.
    openChat(mainChat.id)
    clear()
    sendAlone(request(idea.trim()))
  }
  return (
    <FieldWithButton
      label={`Ask ${name} to make one`}
      placeholder="For example: how to plan my week with me on Sunday evenings"
      hint={`${name} writes it into its memory in the main chat. You'll see it here afterwards.`}
      value={idea}
      onChange={event => write(event.target.value)}
      onEnter={askAgent}
    >
      <Button type="submit" disabled={idea.trim() === ''}>
        Ask
      </Button>
    </FieldWithButton>
  )
}

/**
 * Takes whatever `Field` takes. The result of `onEnter` is ignored, so it may be async and has to
 * deal with its own failures.
 */
type FieldWithButtonProps = ComponentProps<typeof Field> & { onEnter(): unknown; children: ReactNode }

/** The field's label, box and hint are rows of the form's own grid, so that the button stands beside the box. */
const FieldWithButton = ({ onEnter, children, ...field }: FieldWithButtonProps) => (
  <form
    onSubmit={event => {
      // Without this the browser would submit the form itself and load the page anew. Enter in the
      // box and a press on the button both arrive here.
      event.preventDefault()
      onEnter()
    }}
    className="grid grid-cols-[minmax(0,1fr)_auto] gap-x-2 gap-y-1.5 [&>button]:col-start-2 [&>button]:row-start-2 [&>button]:min-w-16"
  >
    <Field className="contents! *:col-start-1" {...field} />
    {children}
  </form>
)
