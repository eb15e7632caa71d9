// The page on which the companion comes: found where it lives, thought up, or made of no more than a name.

import type { FormEvent } from 'react'
import { useCreation } from '../companions/use-creation.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { counted } from '../ui/counted.ts'
import { Field } from '../ui/forms/field.tsx'
import { GuidePage } from './guide-page.tsx'
import type { PageProps } from './way.ts'

/**
 * Both pages for a new companion spread this, so turning from the three-page way to the blank form
 * leaves the heading and its text as they were.
 */
const NEW_COMPANION = {
  title: 'Make your companion',
  description:
    'Three short pages: who they are, who you are, and how you work together. Then you review exactly what goes into their memory. You can bring in past ChatGPT or Claude conversations afterwards, from Memory.',
}

/**
 * The path is looked at before `blank`, so someone who came for existing agents sees the found
 * ones even if `blank` was set earlier. As `blank` is part of the way, `go({ blank: true })` swaps
 * NewCompanion for BlankAgent without naming another page.
 */
export function AgentPage(props: PageProps) {
  const { path, blank } = props.way
  if (path === 'existing') return <FoundAgents {...props} />
  return blank ? <BlankAgent {...props} /> : <NewCompanion {...props} />
}

function FoundAgents({ way, go, end }: PageProps) {
  const count = useAppStore(({ agents }) => agents.length)
  // Builds on the same hook as NewCompanion; here the button for it shows only while the list is
  // empty, and Continue is offered in both cases.
  const build = useBuilder(end)
  return (
    <GuidePage
      title={count > 0 ? 'Your agents are here' : 'No agents yet'}
      description={
        count > 0
          ? `Found ${counted(count, 'agent')}. Switch between them at the top left; star the ones you use most.`
          : 'None showed up yet. If you just signed in or switched folders, give it a moment. You can also check Settings → Connection, or build a new companion.'
      }
      onBack={() => go({ page: way.existingPlace === 'local' ? 'localExisting' : 'cloud' })}
      actions={
        <>
          {count === 0 && <Button onClick={build}>Create a companion</Button>}
          <Button look="first" onClick={() => go({ page: 'tips' })}>
            Continue
          </Button>
        </>
      }
    />
  )
}

function NewCompanion({ way, go, end }: PageProps) {
  const build = useBuilder(end)
  return (
    <GuidePage
      {...NEW_COMPANION}
      onBack={() => go({ page: beforeNew(way) })}
      actions={
        <>
          <Button onClick={() => go({ blank: true })}>Just a blank agent</Button>
          <Button look="first" onClick={build}>
            Start here
          </Button>
        </>
      }
    />
  )
}

function BlankAgent({ way, go }: PageProps) {
  const { busy, error, create } = useCreation(() => go({ page: 'tips' }))
  // Only the trimmed name counts: "  Anna " creates "Anna", and a name of nothing but spaces
  // becomes empty, which disables the button and stops `submit`. The field itself keeps what was
  // typed.
  const name = way.agentName.trim()

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew, losing the
    // guide.
    event.preventDefault()
    if (name && !busy) void create({ name, model: null })
  }

  return (
    <form onSubmit={submit} className="contents">
      <GuidePage
        {...NEW_COMPANION}
        onBack={() => go({ page: beforeNew(way) })}
        actions={
          <>
            <Button onClick={() => go({ page: 'tips' })}>Later</Button>
            <Button type="submit" look="first" busy={busy} disabled={!name}>
              {busy ? 'Creating…' : 'Create agent'}
            </Button>
          </>
        }
      >
        <Field
          label="Name"
          placeholder="My agent"
          data-autofocus
          error={error}
          value={way.agentName}
          onChange={event => go({ agentName: event.target.value })}
        />
      </GuidePage>
    </form>
  )
}

/**
 * Leads back to the page that came before: 'cloud' for the cloud, 'model' for any other place. It
 * mirrors the `next` that WherePage passes on.
 */
const beforeNew = ({ place }: PageProps['way']) => (place === 'cloud' ? 'cloud' : 'model')

/**
 * Ends the guide, then opens the dialog for a new agent. While that dialog is open GuidedTour
 * holds back, so the tour can't cover it.
 */
function useBuilder(end: () => void) {
  const setNewAgentOpen = useAppStore(state => state.setNewAgentOpen)
  return () => {
    end()
    setNewAgentOpen(true, 'companion')
  }
}
