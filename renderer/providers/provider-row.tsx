/*
 * Shows a provider as a row that opens in place. The parent holds the open state; the row asks for
 * changes and takes the keyboard focus back after a connection was made. The provider's
 * connections and its check decide the mark in the header, and the same check picks the longer
 * hint in the list of connections. What can be done to connect depends on whether the provider is
 * available, signs in through OAuth or takes fields.
 */
import { type ReactNode, useId, useRef, useState } from 'react'
import type { ProviderSummary } from '../../bridge/records/providers.ts'
import { BUILT_IN_PROVIDER } from '../../bridge/services/built-in-model.ts'
import { isChatGptProvider } from '../../bridge/services/chatgpt-plan.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Chevron } from '../ui/disclosure.tsx'
import { CheckIcon } from '../ui/icons.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { useWork } from '../ui/use-work.ts'
import { GptUsagePanel } from './plan-usage/gpt-usage-panel.tsx'
import { ProviderForm } from './provider-form.tsx'
import { SubscriptionSignIn } from './subscription-sign-in.tsx'

interface ProviderRowProps {
  provider: ProviderSummary
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** One provider; open, it shows its connections and the way to a new one. */
export function ProviderRow({ provider, open, onOpenChange }: ProviderRowProps) {
  const id = useId()
  const header = useRef<HTMLButtonElement>(null)
  // Serves as the key of the usage panel: a new revision mounts it afresh, so nothing it read for
  // an earlier connection stays on view.
  const revision = useAppStore(({ settings }) => settings?.connectionRevision)
  const { name, connections, unavailable } = provider
  // The hook runs at once and returns a function, which is then applied to the description.
  const description = useInPlace()(provider.description)

  // The header button stays on the page when the row closes, so it can take the focus.
  function connected() {
    onOpenChange(false)
    // The keyboard was in the form, which is gone now.
    header.current?.focus()
  }

  // bringIntoView is declared outside the component, so its identity stays the same and React
  // calls it just when the content is mounted and, with null, when it goes. A function written
  // inline would scroll the list again on each render.
  return (
    <li>
      <button
        ref={header}
        type="button"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        onClick={() => onOpenChange(!open)}
        className="flex min-h-11 w-full items-center gap-3 -outline-offset-2 px-4 py-2 text-left transition-colors hover:bg-hover"
      >
        <span className={`shrink-0 font-medium ${unavailable ? 'text-quiet' : ''}`}>{name}</span>
        <span className="min-w-0 flex-1 truncate text-quiet text-sm">{!open && description}</span>
        <ConnectionMark provider={provider} />
        <Chevron open={open} />
      </button>
      {open && (
        <div id={id} ref={bringIntoView} className="flex flex-col gap-4 px-4 pt-1 pb-4">
          {description && <p className="text-quiet leading-normal">{description}</p>}
          {connections.length > 0 && <Connections provider={provider} />}
          {connections.length > 0 && isChatGptProvider(provider) && <GptUsagePanel key={revision} />}
          <WayToConnect provider={provider} onConnected={connected} />
        </div>
      )}
    </li>
  )
}

/** What opens at the window's lower edge would else be a row that only changed its arrow. */
const bringIntoView = (content: HTMLElement | null) => content?.parentElement?.scrollIntoView({ block: 'nearest' })

/**
 * The keys are the values of check other than "verified". A new value needs an entry here, or
 * reading its label or hint fails.
 */
const UNSURE = {
  unchecked: {
    label: 'Saved, not checked',
    hint: "Saved on this computer. Tallowmere couldn't confirm it with the provider, so you'll find out whether it works when you send a message.",
  },
  unreachable: {
    label: 'Saved, server not answering',
    hint: 'Saved on this computer, but nothing answered at that address. Start the server, then open this panel again to see its models.',
  },
}

/** What is said of "this computer" is true of the person's own server where the companions live there. */
function useInPlace(): (text: string) => string {
  const isOnServer = useAppStore(({ connection }) => connection?.backend === 'remote')
  // Replaces the first occurrence only, and leaves a text without these exact words as it is.
  // Texts that should follow the server have to use them.
  return text => (isOnServer ? text.replace('on this computer', 'on your server') : text)
}

function ConnectionMark({ provider: { connections, check, unavailable } }: { provider: ProviderSummary }): ReactNode {
  const inPlace = useInPlace()
  // Connections are asked about before availability, so a provider that became unavailable while
  // connected still shows the state of its connection.
  if (connections.length === 0) return unavailable && <span className="shrink-0 text-quiet text-sm">Not available</span>
  // A missing check counts as connected: only a check that is present and not "verified" gives the
  // warning.
  if (check && check !== 'verified')
    return (
      <span title={inPlace(UNSURE[check].hint)} className="shrink-0 text-sm text-warn">
        {UNSURE[check].label}
      </span>
    )
  return (
    <span className="flex shrink-0 items-center gap-1 text-good text-sm">
      <CheckIcon size={14} />
      Connected
    </span>
  )
}

function Connections({ provider: { id, connections, check } }: { provider: ProviderSummary }) {
  const disconnectProvider = useAppStore(state => state.disconnectProvider)
  const { busy, error, run } = useWork()
  // Names the connection being removed. While the work runs, all the buttons are disabled, but
  // only this one shows as busy. It needs no clearing afterwards, as it is read together with
  // busy.
  const [leaving, setLeaving] = useState<string | null>(null)
  function disconnect(providerName: string) {
    setLeaving(providerName)
    void run(() => disconnectProvider({ providerId: id, providerName }))
  }
  return (
    <div className="flex flex-col gap-2">
      <ul className="flex flex-col gap-2">
        {connections.map(({ name, baseUrl }) => (
          <li key={name} className="flex items-center gap-3">
            <span className="shrink-0">{name}</span>
            <span className="min-w-0 flex-1 truncate font-mono text-quiet text-sm">{baseUrl}</span>
            {id !== BUILT_IN_PROVIDER && (
              <Button
                data-removes
                small
                disabled={busy}
                busy={busy && leaving === name}
                onClick={() => disconnect(name)}
              >
                Disconnect
              </Button>
            )}
          </li>
        ))}
      </ul>
      {check && check !== 'verified' && <Note>{UNSURE[check].hint}</Note>}
      <Failure>{error}</Failure>
    </div>
  )
}

/**
 * The order matters: the reason for being unavailable wins over any way to connect. A provider
 * with OAuth offers its sign-in only while it has no connection, and doesn't get the form even if
 * it lists fields. Without OAuth, fields or methods there is nothing to fill in, so nothing is
 * drawn.
 */
function WayToConnect({ provider, onConnected }: { provider: ProviderSummary; onConnected: () => void }): ReactNode {
  if (provider.unavailable) return <InlineNotice>{provider.unavailable}</InlineNotice>
  if (provider.oauth) return provider.connections.length === 0 && <SubscriptionSignIn provider={provider} />
  if (provider.fields.length === 0 && provider.authMethods.length === 0) return null
  return <ProviderForm provider={provider} onConnected={onConnected} />
}
