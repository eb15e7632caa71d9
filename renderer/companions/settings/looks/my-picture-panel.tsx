/*
 * Shows the person's own picture, and sends a newly chosen one or its removal through
 * `useLookActions` under the target 'me'. The preview follows the store.
 */
import { useAppStore } from '../../../store/use-app-store.tsx'
import { Avatar } from '../../../ui/pictures/avatar.tsx'
import { Failure } from '../../../ui/states/failure.tsx'
import { useLookActions } from './look-actions.ts'
import { PictureRow } from './picture-row.tsx'

/** The person's own picture. */
export function MyPicturePanel() {
  // Null before the looks are there and also without a picture; either way the row offers
  // "Choose…" and no "Remove".
  const picture = useAppStore(({ looks }) => looks?.me.avatar ?? null)
  const { busy, error, pick, clear } = useLookActions()
  return (
    <div className="flex flex-col gap-2">
      <PictureRow
        label="Your picture"
        hint="Shown beside your messages. Stays on this computer."
        preview={<Avatar name="You" src={picture} px={48} />}
        hasPicture={picture !== null}
        busy={busy === 'avatar'}
        onPick={file => pick('me', 'avatar', file)}
        onClear={() => clear('me', 'avatar')}
      />
      <Failure>{error}</Failure>
    </div>
  )
}
