/*
 * Chooses what an empty chat shows from the state of the connection, the agents and the model. The
 * checks run from the most basic need to the least, and the first that applies wins: a failed
 * connection, loading, no model, no companion, a locked companion, and last the invitation to
 * talk. The buttons only call store actions; the view changes once the store does.
 */
import { nothingAnswers } from '../../store/needs-provider.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { EmptyState } from '../../ui/states/empty-state.tsx'
import { useLocked } from '../../ui/states/locked-companion.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { catchFocus } from '../../ui/take-focus.ts'

/** What to do next while there is nothing to read. */
export function Placeholder() {
  // All hooks are called before the first return, since React needs the same hooks in the same
  // order at each render.
  const status = useAppStore(({ connection }) => connection?.status)
  const agentsLoaded = useAppStore(state => state.agentsLoaded)
  // Undefined both when there are no agents and when none has the chosen id.
  const name = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.name)
  const locked = useLocked()
  const needsModel = useAppStore(nothingAnswers)
  const isOnServer = useAppStore(({ connection }) => connection?.backend === 'remote')
  const openSettings = useAppStore(state => state.openSettings)
  const setNewAgentOpen = useAppStore(state => state.setNewAgentOpen)

  if (status === 'error') return <Unconnected />
  // A connection that doesn't exist yet has no status and also lands here. Waiting for the agents
  // matters: before they are loaded the name is undefined, and the person would briefly be asked
  // to create a first companion.
  if (status !== 'ready' || !agentsLoaded) return <EmptyState icon={<Spinner size={20} />} title="Starting Letta" />
  if (needsModel)
    return (
      <EmptyState
        title="Add a model to talk to"
        actions={
          <Button ref={catchFocus} look="first" onClick={() => openSettings('providers')}>
            Connect a provider
          </Button>
        }
      >
        Agents {isOnServer ? 'on your server' : 'on this computer'} need a model to think with. Add an API key, or point
        to a local server such as Ollama or LM Studio.
      </EmptyState>
    )
  // Compared with undefined, so a companion whose name is an empty string still counts as one.
  if (name === undefined)
    return (
      <EmptyState
        title="Meet your first companion"
        actions={
          <Button ref={catchFocus} look="first" onClick={() => setNewAgentOpen(true, 'companion')}>
            Create a companion
          </Button>
        }
      >
        Create a companion to talk with, or connect one you already know. You can work with files together too.
      </EmptyState>
    )
  // Stands after the check for a name because its text uses it.
  if (locked)
    return <EmptyState title="Nothing was said here.">{name} is locked, so nothing can be written here.</EmptyState>
  return (
    <EmptyState title={`Talk with ${name}.`}>
      Start wherever you like. Choose a folder only when you want to work with files.
    </EmptyState>
  )
}

function Unconnected() {
  // Only a connection with status 'error' is read for its message. The empty string covers a
  // render in which the status has already moved on.
  const error = useAppStore(({ connection }) => (connection?.status === 'error' ? connection.error : ''))
  const reconnect = useAppStore(state => state.reconnect)
  const openSettings = useAppStore(state => state.openSettings)
  // The alert role lets screen readers announce the failure when it appears, without the focus
  // moving there.
  return (
    <div role="alert" className="mx-auto max-w-column">
      <h2 className="font-semibold text-lg">Can't connect to Letta</h2>
      <p className="mt-1 whitespace-pre-wrap break-words text-quiet leading-normal">{error}</p>
      <div className="mt-3 flex gap-2">
        <Button look="first" onClick={reconnect}>
          Try again
        </Button>
        <Button onClick={() => openSettings('connection')}>Open Settings</Button>
      </div>
    </div>
  )
}
