/*
 * Checks what the screens say of a locked companion, and of a copy that was opened by hand. The
 * tests open a screen over faked bridge replies, and two of them then put others in its place with
 * `show`, so that one companion is seen from several sides.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { Locked } from '../../../bridge/records/agents.ts'
import { ChatDock } from '../../chat/chat-dock.tsx'
import { AgentSettingsDialog } from '../../companions/settings/agent-settings-dialog.tsx'
import { PresenceView } from '../../presence/home/presence-view.tsx'
import { sampleAgent, sampleSettings } from '../../store/fixture/bridge.ts'
import { after, openScreen, press } from '../fixture/screen.tsx'

test.each<[Locked, RegExp]>([
  ['copy', /stays as it is until you open it.*Settings → Backups/],
  ['unfinished', /hasn't finished, so it can't be opened/],
  ['elsewhere', /on the computer where it was restored/],
  ['handed-over', /roll the handover back in Settings → Backups/],
])('home, chat and settings say of a locked companion (%s) where it is opened', async (locked, words) => {
  const { show, get } = await openScreen(<PresenceView />, {
    listAgents: () => [sampleAgent('anna', { locked })],
    getAgent: () => ({ ...sampleAgent('anna'), system: null, contextWindow: null }),
  })
  // `getByText` throws unless exactly one element matches, so this is a check without `expect`.
  screen.getByText(words)
  await after(() => show(<ChatDock />))
  screen.getByText(words)
  // A locked companion has no composer, so no text field may be found.
  expect(screen.queryByRole('textbox')).toBeNull()
  await after(() => get().setAgentSettingsOpen(true))
  await after(() => show(<AgentSettingsDialog />))
  screen.getByText(words)
  expect(screen.queryByLabelText('Name')).toBeNull()
  // The notice for `elsewhere` comes without a button, as its copy is opened on another computer.
  if (locked === 'elsewhere') return
  await press('Open Backups')
  expect(get()).toMatchObject({ agentSettingsOpen: false, settingsOpen: true, settingsTab: 'backups' })
})

test('what was written to a companion before it was locked can still be read and copied', async () => {
  const { get } = await openScreen(<ChatDock />, { listAgents: () => [sampleAgent('anna', { locked: 'handed-over' })] })
  // Without a draft the label is absent, which ties its appearance below to the draft.
  expect(screen.queryByLabelText('What you wrote here')).toBeNull()
  await after(() => get().setDraft('Half a\nthought'))
  expect(screen.getByLabelText('What you wrote here').textContent).toContain('Half a\nthought')
})

const OWN = { backend: 'local', useRealLettaHome: false } as const
// One row for each branch of the advice: tools can come back, the existing folder is in the way,
// or the cloud is.
test.each([
  [OWN, /Its tools come back.*and hand over to the new copy.*Schedules, bots and connectors don't come along/],
  [{ ...OWN, useRealLettaHome: true }, /Its tools don't come back here.*switch off “Use my existing/],
  [{ ...OWN, backend: 'cloud' }, /Its tools don't come back here.*choose “This computer”/],
] as const)(
  'a copy that was opened by hand says what it goes without, and what comes back (%o)',
  async (place, words) => {
    const { show } = await openScreen(<PresenceView />, {
      getSettings: () => sampleSettings(place),
      updateSettings: () => sampleSettings(place),
      getConnection: () => ({ status: 'ready', backend: place.backend, detail: '', providers: true }),
      listAgents: () => [sampleAgent('anna', { openedByHand: true })],
    })
    // Found by its fixed first sentence, then matched as a whole, because the advice follows in
    // the same element.
    expect(screen.getByText(/no tools, schedules or bots\./).textContent).toMatch(words)
    await after(() => show(<ChatDock />))
    screen.getByRole('textbox')
    // Above the composer the advice is folded under this line, so it is opened first.
    await press('No tools, schedules or bots')
    screen.getByText(words)
  },
)
