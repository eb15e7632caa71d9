import { useEffect, useState } from 'react'

const MINUTE = 60_000

/** The time, renewed every minute and after a sleep: so "now" turns into "1m", and "Today" into "Yesterday". */
export function useMinutes(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const renew = () => setNow(Date.now())
    const timer = setInterval(renew, MINUTE)
    window.addEventListener('focus', renew)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', renew)
    }
  }, [])
  return now
}
