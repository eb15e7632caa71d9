/*
 * Draws a foldout that names the connectors missing from the open chat's reply and gives the
 * reason for each. With no list or an empty one it draws nothing.
 */
import { useAppStore } from '../store/use-app-store.tsx'
import { Disclosure } from '../ui/disclosure.tsx'
import { announceWords } from '../ui/keyboard/announce.ts'
import { openChat } from './open-chat.ts'

/** Which connectors the reply goes without, and why. It stays until the next reply begins. */
export function MissingTools() {
  const { missingTools = [] } = useAppStore(openChat)
  if (missingTools.length === 0) return null
  // The joined names are also the key of the summary, so a changed list mounts a new span and
  // announceWords is called again.
  const names = missingTools.map(({ connector }) => connector).join(', ')
  return (
    <Disclosure
      summary={
        <span key={names} ref={announceWords} className="wrap-anywhere">
          Missing in this reply: the tools of {names}
        </span>
      }
    >
      {() => (
        <ul className="wrap-anywhere ml-[22px] text-quiet text-sm leading-normal">
          {missingTools.map(({ connector, reason }) => (
            <li key={connector}>
              {connector}: {reason}
            </li>
          ))}
          <li>Each message tries again. What has answered by then is there for the next one.</li>
        </ul>
      )}
    </Disclosure>
  )
}
