/*
 * Chooses the card by where a connector is kept, and holds the one for this computer's connectors.
 * Opening that card asks the server for its tools; the Test button and a refresh of the list ask
 * again. The tools are the card's own state, while sign-in and companions come from the connector
 * in the list. Switch and buttons share one set of card actions, so a running action disables them
 * all and its error appears in the frame.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { AccountCard } from './account-card.tsx'
import { attachmentState, switchedAgents } from './attachment.ts'
import { CardFrame, type CardProps } from './card-frame.tsx'
import { ToolPicker } from './tool-picker.tsx'
import { type CardActions, useCardActions } from './use-card-actions.ts'
import { VoicePicker } from './voice-picker.tsx'

export const ConnectorCard = (props: CardProps) =>
  props.connector.where === 'letta' ? <AccountCard {...props} /> : <ComputerCard {...props} />

function ComputerCard({ list, connector }: CardProps) {
  const bridge = useBridge()
  const actions = useCardActions(list)
  const [open, setOpen] = useState(false)
  // Null until the server has answered. An empty list is an answer too and isn't asked for again
  // on the next opening.
  const [tools, setTools] = useState<ConnectorTool[] | null>(null)
  const { id, preset, signedIn } = connector

  // Asks only while the tools are unknown. It doesn't go through actions.run, so the buttons stay
  // usable while a card that was just opened is loading.
  const loadTools = useEffectEvent(async (isWanted: () => boolean) => {
    if (tools || !list.isLive()) return
    actions.setError(null)
    try {
      const found = await bridge.testConnector(id)
      // An answer or failure that comes after the card was closed, or after the sign-in changed,
      // is dropped.
      if (isWanted() && list.isLive()) setTools(found)
    } catch (failure) {
      if (isWanted() && list.isLive()) actions.setError(requestFailure(failure))
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what failed without the sign-in says nothing any more
  useEffect(() => actions.setError(null), [signedIn])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a server that wanted a sign-in is asked again after it
  useEffect(() => {
    // Each run of the effect has its own flag, so the cleanup of an earlier opening can't cancel
    // the request of a later one.
    let isWanted = open
    if (open) void loadTools(() => isWanted)
    return () => {
      isWanted = false
    }
  }, [open, signedIn])

  // Unlike loadTools, this asks even when the tools are known, and it runs as an action, which
  // locks the buttons meanwhile.
  const test = () => actions.run('test', () => bridge.testConnector(id).then(setTools))
  // A closed card asks when it is opened.
  const refresh = useEffectEvent(() => (open ? void test() : setTools(null)))
  // At a count of 0 nobody has asked for a refresh, so the first draw does nothing. A card that is
  // added later starts closed and merely clears tools that are null already.
  useEffect(() => {
    if (list.refreshes > 0) refresh()
  }, [list.refreshes])

  // The preset answers at once, the tools only when they are loaded. For a server without that
  // preset, the voice picker therefore appears after its tools have been read.
  const speaks = preset?.startsWith('elevenlabs') || tools?.some(({ name }) => name.includes('text_to_speech'))
  return (
    <CardFrame
      connector={connector}
      open={open}
      onOpen={setOpen}
      toggle={<OnSwitch list={list} connector={connector} actions={actions} />}
      error={actions.error}
    >
      <div className="flex items-center gap-2">
        <CardButtons connector={connector} actions={actions} onTest={test} />
        {!tools && !actions.error && <Loading />}
      </div>
      {tools && <ToolPicker connectorId={id} tools={tools} onChange={setTools} />}
      {speaks && <VoicePicker list={list} connector={connector} />}
    </CardFrame>
  )
}

/**
 * The stored companions are compared as one joined string, so a reload that brings a new array
 * with the same ids doesn't end the wait.
 */
function OnSwitch({ list, connector, actions }: CardProps & { actions: CardActions }) {
  const bridge = useBridge()
  /** What the person asked for, until the list shows what was stored. */
  const [wanted, setWanted] = useState<boolean | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is the stored companions that end the wait
  useEffect(() => setWanted(null), [connector.agentIds.join()])

  const turn = (on: boolean) =>
    actions.run('switch', async () => {
      // Set before the request, so the tick moves at once. It stays after a success, as the list
      // shows the old companions until it is read again.
      setWanted(on)
      try {
        await bridge.setConnectorAgents(connector.id, switchedAgents(connector, list.agentId, on))
      } catch (failure) {
        // After a failure no change of the stored companions will end the wait, so it ends here.
        // The failure is thrown on so that the action can report it.
        setWanted(null)
        throw failure
      }
    })
  return (
    <Checkbox
      label={`On for ${list.companion}`}
      checked={wanted ?? attachmentState(connector, list.agentId) === 'on'}
      disabled={actions.running !== null || list.loading}
      onChange={turn}
    />
  )
}

interface CardButtonsProps extends Pick<CardProps, 'connector'> {
  actions: CardActions
  onTest: () => void
}

/**
 * Signing in and out is offered only for servers reached by a web address. Sign in stands out only
 * when the connector has no header keys, since with them it may not be needed.
 */
function CardButtons({
  connector: { id, kind, signedIn, headerKeys },
  actions: { running, run },
  onTest,
}: CardButtonsProps) {
  const bridge = useBridge()
  // Whichever action runs, all the buttons here are disabled, but only Test and Sign in change
  // their label while they run.
  const shared = { small: true, disabled: running !== null }
  return (
    <>
      <Button {...shared} onClick={onTest}>
        {running === 'test' ? 'Checking…' : 'Test'}
      </Button>
      {kind === 'url' &&
        (signedIn ? (
          <Button {...shared} onClick={() => run('signOut', () => bridge.signOutConnector(id))}>
            Sign out
          </Button>
        ) : (
          <Button
            {...shared}
            look={headerKeys.length === 0 ? 'first' : 'normal'}
            onClick={() => run('signIn', () => bridge.signInConnector(id))}
          >
            {running === 'signIn' ? 'Finish in your browser…' : 'Sign in'}
          </Button>
        ))}
      <Button {...shared} look="plain" onClick={() => run('remove', () => bridge.removeConnector(id))}>
        Remove
      </Button>
    </>
  )
}
