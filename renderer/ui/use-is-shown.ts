import { useEffect, useRef } from 'react'

/** For what goes on after an await: whether the component is still on screen. */
export function useIsShown(): () => boolean {
  const shown = useRef(true)
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])
  return () => shown.current
}
