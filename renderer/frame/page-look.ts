// How the page looks as a whole: its text size, and the colour of the selected companion. Until both are known again, a
// start keeps what the last one ended with, so that nothing changes size or colour before the person's eyes.
import { useEffect, useLayoutEffect } from 'react'
import { useAppStore } from '../store/use-app-store.tsx'

const REMEMBERED = 'tallowmere.pageLook'

interface PageLook {
  textSize: string
  /** Empty for a companion without a colour of its own. */
  accent: string
}

function remembered(): PageLook {
  const plain = { textSize: 'medium', accent: '' }
  try {
    return { ...plain, ...JSON.parse(localStorage.getItem(REMEMBERED) ?? '{}') }
  } catch {
    return plain
  }
}

function remember(look: PageLook) {
  try {
    localStorage.setItem(REMEMBERED, JSON.stringify(look))
  } catch {}
}

export function usePageLook() {
  const textSize = useAppStore(({ settings }) => settings?.textSize) ?? remembered().textSize
  const accent =
    useAppStore(({ agentsLoaded, looks, agentId }) =>
      agentsLoaded && looks ? (agentId && looks.agents[agentId]?.accent) || '' : undefined,
    ) ?? remembered().accent
  useLayoutEffect(() => {
    document.documentElement.dataset.textSize = textSize
  }, [textSize])
  useLayoutEffect(() => {
    const page = document.documentElement
    page.toggleAttribute('data-themed', accent !== '')
    page.style.setProperty('--companion', accent)
  }, [accent])
  useEffect(() => remember({ textSize, accent }), [textSize, accent])
}
