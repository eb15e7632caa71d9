import type { ReactNode } from 'react'
import { isReady } from '../../store/sending/queue-holds.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../button.tsx'
import { Note } from '../layout/prose.tsx'
import type { Reading } from '../use-reading.ts'
import { ConnectionStatus } from './connection-status.tsx'
import { Loading } from './loading.tsx'
import { InlineNotice } from './notice.tsx'

interface ReadingStateProps {
  reading: Pick<Reading<unknown>, 'value' | 'error' | 'read'>
  /** Stands before the reason when it couldn't be read. */
  children?: ReactNode
  /** What the first reading waits for. */
  awaited?: string
}

/** Stands above what a screen has read: whether that is still to come, may be old, or couldn't be read. */
export function ReadingState({ reading: { value, error, read }, children, awaited }: ReadingStateProps): ReactNode {
  const ready = useAppStore(isReady)
  if (!ready)
    return (
      <div>
        <ConnectionStatus />
        {value !== null && <Note>What you see here may be out of date. Nothing that you typed is lost.</Note>}
      </div>
    )
  if (error)
    return (
      <InlineNotice
        kind="failure"
        actions={
          <Button small onClick={read}>
            Retry
          </Button>
        }
      >
        {children}
        {error}
      </InlineNotice>
    )
  return value === null && <Loading>{awaited}</Loading>
}
