/*
 * Draws the shell that connector cards share: a header with logo, name, badges and switch, and a
 * part beneath for the rest. It holds no state; the card that uses it owns open and changes it
 * through onOpen. Details and children are drawn only while it is open, but a notice or an error
 * shows on a closed card too.
 */
import type { ReactNode } from 'react'
import type { Connector } from '../../../bridge/requests/connectors.ts'
import { Chevron } from '../../ui/disclosure.tsx'
import { CARD } from '../../ui/layout/card.tsx'
import { brandFor } from '../../ui/pictures/brand-for.ts'
import { BrandLogo } from '../../ui/pictures/brand-logo.tsx'
import { Badge } from '../../ui/states/badge.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import type { ConnectorList } from '../use-connector-list.ts'

export interface CardProps {
  list: ConnectorList
  connector: Connector
}

interface CardFrameProps {
  connector: Connector
  open: boolean
  onOpen: (open: boolean) => void
  /** Switches it on and off for the companion. */
  toggle: ReactNode
  /** Shown whether the card is open or not. */
  notice?: ReactNode
  error: string | null
  children: ReactNode
}

/** What every connector's card has, wherever the connector is kept. */
export function CardFrame({ connector, open, onOpen, toggle, notice, error, children }: CardFrameProps) {
  const { name, preset, url, command, args, defaultVoice } = connector
  // A command "npx" with the arguments "-y" and "server" reads "npx -y server". Nothing is quoted,
  // so an argument with spaces can't be told from two: the text is for reading, not for running.
  const target = connector.kind === 'command' ? [command, ...args].join(' ') : url
  // Merged so that the open card has a single line of keys, which is left out when both lists are
  // empty.
  const keys = [...connector.envKeys, ...connector.headerKeys]
  // The switch stands beside the button that opens the card, not within it: a button may not hold
  // another control, and a click on the switch must not open the card. The explicit spaces keep
  // the words of the button's text apart where only the layout separates them.
  return (
    <article aria-label={name} className={CARD}>
      <div className="flex items-center gap-3 p-1 pr-3">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => onOpen(!open)}
          className="flex min-w-0 flex-1 items-center gap-3 rounded-control p-2 text-left transition-colors hover:bg-hover"
        >
          <BrandLogo brand={brandFor(preset, name, url, command, ...args)} label={name} />
          <span className="min-w-0 flex-1">
            <span className="flex flex-wrap items-center gap-x-2">
              <span className="truncate font-medium">{name}</span>{' '}
              <Badge>{connector.where === 'letta' ? 'Letta account' : 'This computer'}</Badge>{' '}
              {connector.signedIn && <Badge>Signed in</Badge>}
            </span>{' '}
            {defaultVoice && <span className="block truncate text-quiet text-sm">Voice: {defaultVoice.name}</span>}
          </span>
          <Chevron open={open} />
        </button>
        <div className="max-w-[45%] text-sm">{toggle}</div>
      </div>
      {(notice || open || error) && (
        <div className="flex flex-col gap-3 border-line border-t p-3">
          {notice}
          {open && (
            <div className="text-quiet text-sm">
              <p title={target} className="truncate font-mono text-xs leading-5">
                {target}
              </p>
              {keys.length > 0 && <p className="wrap-anywhere">Keys: {keys.join(', ')}</p>}
            </div>
          )}
          {open && children}
          <Failure>{error}</Failure>
        </div>
      )}
    </article>
  )
}
