import { Dialog } from '@base-ui/react/dialog'
import type { ReactNode } from 'react'
import { Page } from '../companions/page.tsx'
import { Button } from '../ui/button.tsx'

interface GuidePageProps {
  title: string
  description?: string
  onBack?: () => void
  /** Work that must end before the person can go back. */
  busy?: boolean
  /** The last one is the step proposed. */
  actions?: ReactNode
  children?: ReactNode
}

/** Every page has the same size and its buttons in the same place, so that nothing jumps on the way. */
export const GuidePage = ({ title, description, onBack, busy, actions, children }: GuidePageProps) => (
  <Page label={title} className="flex min-h-0 flex-1 flex-col">
    <div className="flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto px-8 pt-7 pb-6 leading-normal">
      <header>
        <Dialog.Title className="font-semibold text-xl">{title}</Dialog.Title>
        {description && <Dialog.Description className="mt-1.5 text-quiet">{description}</Dialog.Description>}
      </header>
      {children}
    </div>
    {actions && (
      <footer
        className="flex justify-end gap-2 border-line border-t px-8 py-4"
        // The next page's buttons stand in the same place: the second half of a double click isn't meant for them.
        onClickCapture={event => event.detail > 1 && event.stopPropagation()}
      >
        {onBack && (
          <Button look="plain" className="-ml-3.5 mr-auto" disabled={busy} onClick={onBack}>
            Back
          </Button>
        )}
        {actions}
      </footer>
    )}
  </Page>
)
