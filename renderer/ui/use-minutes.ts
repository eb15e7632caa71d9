import { useEffect, useState } from 'react'

const MINUTE = 60_000

/** The time, renewed every minute: so "now" turns into "1m", and "Today" into "Yesterday". */
export function useMinutes(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE)
    return () => clearInterval(timer)
  }, [])
  return now
}
