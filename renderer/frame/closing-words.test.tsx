/*
 * Draws three screens together and checks that their sentences about closing the window agree with
 * each other, given a platform and the `closeToTray` setting.
 */
import { Dialog } from '@base-ui/react/dialog'
import { expect, test } from 'vitest'
import { ChannelsView } from '../channels/channels-view.tsx'
import { CalendarView } from '../presence/calendar/calendar-view.tsx'
import { after, openScreen } from '../ui/fixture/screen.tsx'
import { TipsPage } from '../welcome/tips-page.tsx'
import type { PageProps } from '../welcome/way.ts'

const GOES_ON = ['window keeps it running', 'even with its window closed', 'window keeps Tallowmere running']
const QUITS = ['closing the window quits it', 'closing its window quits it', 'window quits Tallowmere']

test.each([
  ['linux', true, GOES_ON],
  ['linux', false, QUITS],
  ['win32', false, QUITS],
  ['darwin', false, GOES_ON],
])('on %s with closeToTray %s, the screens say what closing the window does', async (platform, closeToTray, words) => {
  const screens = (
    <Dialog.Root>
      <ChannelsView />
      <CalendarView />
      <TipsPage {...({} as PageProps)} />
    </Dialog.Root>
  )
  const { bridge, get } = await openScreen(screens)
  // The platform is set after the screens are first drawn, so they need the saves below to show
  // words for it.
  bridge.platform = platform
  // Both changes, so that the screens are drawn again whichever it was.
  for (const value of [!closeToTray, closeToTray]) await after(() => get().saveSettings({ closeToTray: value }))
  // The filter keeps the order of both lists, so equality asks for each phrase of one and none of
  // the other.
  expect([...GOES_ON, ...QUITS].filter(part => document.body.textContent.includes(part))).toEqual(words)
})
