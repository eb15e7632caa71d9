/*
 * Turns the state from `usePromptLock` into up to three messages that appear independently: where
 * the backup is, how an upgrade failed, and why editing is locked. It keeps no state of its own; a
 * retry calls `lock.read`, and the result comes back through `lock`. Starting another upgrade
 * clears `isConfirmed` but not `backupPath`, so an earlier backup stays on show with the other
 * wording.
 */
import { Button } from '../../../ui/button.tsx'
import { Failure } from '../../../ui/states/failure.tsx'
import { InlineNotice } from '../../../ui/states/notice.tsx'
import type { PromptLock } from './use-prompt-lock.ts'

/** How the last upgrade went, and what holds the prompt. */
export function PromptLockNotices({ lock, isUpgrading }: { lock: PromptLock; isUpgrading: boolean }) {
  // `read` returns without doing anything during an upgrade or another reading, so the button is
  // disabled for both.
  const isWaiting = isUpgrading || lock.isReading
  return (
    <>
      {lock.backupPath !== null && (
        <p role="status" className="wrap-anywhere leading-normal">
          {lock.isConfirmed ? 'Companion technical instructions updated. ' : 'Backup from the last confirmed update. '}
          Private same-agent backup: <code className="select-text font-mono text-sm">{lock.backupPath}</code>.
        </p>
      )}
      {lock.upgradeError !== null && (
        <Failure>{`The update attempt returned an error; its outcome was not confirmed. ${lock.upgradeError}`}</Failure>
      )}
      {lock.isLocked && (
        <InlineNotice kind="warning">
          <div className="flex flex-col items-start gap-2">
            <p>
              Prompt editing, Save and technical updates are locked until the current saved prompt can be verified. The
              displayed text may be out of date.
            </p>
            {lock.readError !== null && <Failure>{`Prompt refresh failed: ${lock.readError}`}</Failure>}
            <Button small disabled={isWaiting} onClick={lock.read}>
              Retry prompt refresh
            </Button>
            {isWaiting && <p role="status">Waiting for the update and authoritative prompt refresh…</p>}
          </div>
        </InlineNotice>
      )}
    </>
  )
}
