import { type ReactNode, useEffect, useState } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { splitFront } from '../../../ground/notes/front-block.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'

/** A file's body. Of an imported conversation the list has only the beginning, which is never shown as all of it. */
export function WholeText({ file, children }: { file: MemoryFile; children: (text: string) => ReactNode }) {
  const bridge = useBridge()
  const agentId = useAppStore(state => state.agentId)
  const [read, setRead] = useState<{ path: string; text?: string; failure?: string } | null>(null)
  useEffect(() => {
    const { path, excerpt } = file
    if (!excerpt || !agentId) return
    let newest = 0
    const load = () => {
      const own = ++newest
      bridge.readMemoryFile(agentId, path).then(
        text => own === newest && setRead({ path, text: splitFront(text)?.body ?? text }),
        failure => own === newest && setRead({ path, failure: requestFailure(failure) }),
      )
    }
    load()
    // A change after the beginning may not show in the list at all.
    const stop = bridge.onEvent(event => event.type === 'memory.updated' && event.paths.includes(path) && load())
    return () => {
      newest++
      stop()
    }
  }, [bridge, agentId, file])

  if (!file.excerpt) return children(file.content)
  if (read?.path !== file.path) return <Loading />
  return read.text === undefined ? <Failure>{read.failure}</Failure> : children(read.text)
}
