import { type ComponentType, useEffect, useState } from 'react'

interface Part<Props> {
  load(): Promise<ComponentType<Props>>
  loaded?: ComponentType<Props>
}

/**
 * A part of the window that its first frame does without: it is loaded once it has its place. A dialog always has one,
 * so it is there before anybody opens it; a screen comes with the first visit.
 */
export function later<Props extends object>(load: Part<Props>['load']): ComponentType<Props> {
  const part: Part<Props> = { load }
  return props => <Later part={part} props={props} />
}

/** React's own `lazy` keeps the place empty for 300 ms, however soon the part is there. */
function Later<Props extends object>({ part, props }: { part: Part<Props>; props: Props }) {
  const [Loaded, setLoaded] = useState(() => part.loaded)
  useEffect(() => {
    // It may have come between the drawing and now.
    if (part.loaded) return setLoaded(() => part.loaded)
    void part.load().then(loaded => {
      part.loaded = loaded
      setLoaded(() => loaded)
    })
  }, [part])
  return Loaded && <Loaded {...props} />
}
