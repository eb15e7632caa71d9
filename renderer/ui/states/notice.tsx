import type { ReactNode } from 'react'
import { CheckIcon, InfoIcon, WarningIcon } from '../icons.tsx'

interface NoticeProps {
  kind?: keyof typeof LOOKS
  /** For a failure that lasts, and needn't interrupt anybody. */
  role?: 'status'
  /** A button or two that help with it. */
  actions?: ReactNode
  className?: string
  children: ReactNode
}

const LOOKS = {
  info: { box: 'border-line bg-panel', icon: <InfoIcon className="text-quiet" /> },
  done: { box: 'border-line bg-panel', icon: <CheckIcon className="text-good" /> },
  warning: { box: 'border-line-strong bg-panel', icon: <WarningIcon className="text-warn" /> },
  failure: { box: 'border-transparent bg-bad-tint', icon: <WarningIcon className="text-bad" /> },
}

/** A sentence that stands where it matters: what happened, and what didn't. */
export function InlineNotice({ kind = 'info', role, actions, className = '', children }: NoticeProps) {
  const { box, icon } = LOOKS[kind]
  return (
    <div
      role={role ?? (kind === 'failure' ? 'alert' : 'status')}
      className={`flex items-start gap-3 rounded-box border px-3 py-2.5 leading-normal ${box} ${className}`}
    >
      <span className="mt-[3px] shrink-0">{icon}</span>
      <div className="wrap-anywhere min-w-0 flex-1">{children}</div>
      {actions && <div className="-my-[3px] flex shrink-0 gap-2">{actions}</div>}
    </div>
  )
}
