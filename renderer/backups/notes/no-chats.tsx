// Some backups hold every word of the chats, and still no chat can be restored from them.
import { createContext, useContext } from 'react'
import type { BackupInfo } from '../../../bridge/requests/backups.ts'
import { messageTime } from '../../ui/relative-time.ts'
import { isNoChatsNote } from './explanations.ts'

export const lacksChats = ({ omissions }: Pick<BackupInfo, 'omissions'>) => omissions.some(isNoChatsNote)

/** Which of a companion's backups has its chats, in a sentence. */
export const WhereChatsAre = createContext('')

/** `backups` are newest first. */
export function whereChatsAre(backups: BackupInfo[]): string {
  const whole = backups.find(backup => !lacksChats(backup))
  return whole ? `The backup of ${messageTime(whole.at) ?? whole.at} has them.` : 'No other backup kept here has them.'
}

export const NoChats = () => (
  <p className="font-medium text-sm text-warn leading-normal">{`No chat comes back from this backup. ${useContext(WhereChatsAre)}`}</p>
)
