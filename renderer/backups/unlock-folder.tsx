/*
 * Asks for the recovery code of a backup folder from another setup and hands it to the bridge. The
 * call runs through the panel's `act` under the key 'unlock', the same key that `busy` is compared
 * with to show the button as working.
 */
import { type FormEvent, useState } from 'react'
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Field } from '../ui/forms/field.tsx'
import { Card } from '../ui/layout/card.tsx'
import type { Act, BusyKey } from './use-backup-folder.ts'

export function UnlockFolder({ busy, act }: { busy: BusyKey | null; act: Act }) {
  const bridge = useBridge()
  const [typedCode, setTypedCode] = useState('')
  // Ten characters is less than the placeholder's full form. This only holds back very short
  // input; whether the code fits is not decided here.
  const canUnlock = busy === null && typedCode.trim().length >= 10
  function unlock(event: FormEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    if (canUnlock) void act('unlock', () => bridge.unlockBackupFolder(typedCode))
  }
  return (
    <Card as="form" onSubmit={unlock}>
      <div className="leading-normal">
        <p className="font-medium">This folder holds a backup from another computer (or an earlier setup).</p>
        <p className="text-quiet">Type its recovery code to open it here.</p>
      </div>
      <div className="flex items-end gap-2">
        <Field
          code
          quietLabel
          label="Recovery code"
          placeholder="XXXXX-XXXXX-XXXXX-XXXXX-XXXXX-XXXXX"
          className="flex-1"
          value={typedCode}
          onChange={event => setTypedCode(event.target.value)}
        />
        <Button type="submit" look="first" disabled={!canUnlock} busy={busy === 'unlock'}>
          Unlock
        </Button>
      </div>
    </Card>
  )
}
