import { useEffect, useEffectEvent, useState } from 'react'
import { requestFailure } from '../../store/request-failure.ts'

const WAITING = { value: null, error: null }

/**
 * What a panel asks about its companion when it opens, null until the answer comes. One that arrives after the panel
 * closed, turned to another companion or was told something newer is dropped.
 */
export function useFirstRead<Value>(agentId: string, read: (agentId: string) => Promise<Value>) {
  const [known, setKnown] = useState<{ value: Value | null; error: string | null }>(WAITING)
  const ask = useEffectEvent(read)
  useEffect(() => {
    let isShown = true
    const tell = (answer: typeof known) => isShown && setKnown(now => (now === WAITING ? answer : now))
    setKnown(WAITING)
    ask(agentId).then(
      value => tell({ value, error: null }),
      failure => tell({ value: null, error: requestFailure(failure) }),
    )
    return () => {
      isShown = false
    }
  }, [agentId])
  return { ...known, setValue: (value: Value) => setKnown({ value, error: null }) }
}
