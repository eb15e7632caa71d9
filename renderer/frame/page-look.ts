// How the page looks as a whole: its text size, and the colour of the selected companion. Until both are known again, a
// start keeps what the last one ended with, so that nothing changes size or colour before the person's eyes.
import { useEffect, useLayoutEffect } from 'react'
import { parseJson } from '../../ground/parse-json.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { remember, remembered } from '../ui/remembered.ts'

const REMEMBERED = 'tallowmere.pageLook'

interface PageLook {
  textSize: string
  /** Empty for a companion without a colour of its own. */
  accent: string
}

function lastLook(): PageLook {
  return { textSize: 'medium', accent: '', ...(parseJson(remembered(REMEMBERED) ?? '') as Partial<PageLook>) }
}

export function usePageLook() {
  const textSize = useAppStore(({ settings }) => settings?.textSize) ?? lastLook().textSize
  const accent =
    useAppStore(({ agentsLoaded, looks, agentId }) =>
      agentsLoaded && looks ? (agentId && looks.agents[agentId]?.accent) || '' : undefined,
    ) ?? lastLook().accent
  useLayoutEffect(() => {
    document.documentElement.dataset.textSize = textSize
  }, [textSize])
  useLayoutEffect(() => {
    const page = document.documentElement
    page.toggleAttribute('data-themed', accent !== '')
    page.style.setProperty('--companion', accent)
  }, [accent])
  useEffect(() => remember(REMEMBERED, JSON.stringify({ textSize, accent })), [textSize, accent])
}
