/*
 * Draws a connector's tools as checkboxes in a frame that scrolls once it is too tall. The rows
 * keep no state: the tick follows `tool.enabled`, and a click only reports the wish through
 * `onChange`, so the caller has to pass a changed tool back in.
 */
import type { ReactNode } from 'react'
import type { ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { hasSize, sizeLabel } from './tool-sizes.ts'

export const ToolList = ({ children }: { children: ReactNode }) => (
  <ul className="relative flex max-h-72 flex-col gap-2 overflow-y-auto rounded-box bg-panel p-3">{children}</ul>
)

interface ToolRowProps {
  tool: ConnectorTool
  disabled?: boolean
  onChange: (on: boolean) => void
  /** What it does. */
  children: ReactNode
}

/**
 * The strict comparison leaves the box unticked for a missing `enabled`, too.
 */
export const ToolRow = ({ tool, disabled, onChange, children }: ToolRowProps) => (
  <li className="text-sm">
    <Checkbox
      label={
        <span className="wrap-anywhere">
          {tool.name} {hasSize(tool) && <span className="text-hint">· {sizeLabel(tool.tokens)}</span>}
        </span>
      }
      checked={tool.enabled === true}
      disabled={disabled}
      onChange={onChange}
    />
    <div className="ml-6 text-quiet">{children}</div>
  </li>
)
