/*
 * Checks two settings forms against a fake bridge: which computer a cloud connection runs its
 * tools on, and how this computer reports that it can be reached. Both tests open a component with
 * canned answers, act as a person would, then compare the visible text and the recorded bridge
 * calls.
 */
import { fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { ComputerStatus } from '../../bridge/records/connection.ts'
import { sampleSettings } from '../store/fixture/bridge.ts'
import { after, openScreen, press, type } from '../ui/fixture/screen.tsx'
import { ConnectionForm } from './connection-form.tsx'
import { ReachableComputer } from './reachable-computer.tsx'

test('a computer that is away stays chosen, and a choice does not go along to another account', async () => {
  // Chosen in the settings but absent from the list below, so the picker has to add it by itself
  // to keep it selectable.
  const gone = { deviceId: 'gone', name: 'Shed' }
  const settings = sampleSettings({ backend: 'cloud', executionComputer: gone })
  const { calls } = await openScreen(<ConnectionForm settings={settings} />, {
    updateSettings: () => settings,
    listExecutionComputers: () => [
      { deviceId: 'attic', name: 'Attic', status: 'offline' },
      { deviceId: 'desk', name: 'Desk', status: 'online', workingDirectory: '/home/desk' },
    ],
  })
  const options = screen.getAllByRole('option').map(option => option.textContent)
  expect(options).toEqual(['This computer', 'Shed — unavailable', 'Attic — offline (unavailable)', 'Desk'])
  type('Run tools on', 'attic')
  screen.getByText(/^Shed is unavailable\. It remains selected/)
  type('Run tools on', 'desk')
  screen.getByText('Remote working folder: /home/desk')
  await press('Save')

  // Typing a key makes the draft count as another account, which drops the choice of Desk for the
  // saved Shed.
  type(/API key$/, 'another')
  screen.getByText('Save connection first to choose a computer.')
  // Still one call: a key that is typed and not saved must not set off a new listing.
  expect(calls('listExecutionComputers')).toHaveLength(1)
  await press('Save')
  // The first recorded update is left out. The others belong to the two saves: Desk as chosen,
  // then Shed after the key was typed.
  expect(
    calls('updateSettings')
      .slice(1)
      .map(([update]) => update.executionComputer),
  ).toEqual([{ deviceId: 'desk', name: 'Desk' }, gone])
})

test('Remote Access follows the listener, and saves a name that has changed', async () => {
  const settings = sampleSettings({ reachableComputer: true, computerName: 'Study' })
  // Held open so that the test decides when the first answer arrives.
  const first = Promise.withResolvers<ComputerStatus>()
  const { emit, calls } = await openScreen(<ReachableComputer settings={settings} />, {
    updateSettings: () => settings,
    getComputerStatus: () => first.promise,
  })
  const shown = async (status: ComputerStatus) => {
    await after(() => emit({ type: 'computer.status', status }))
    // The answer to the initial request comes after the event and says 'starting'; the newer event
    // has to win. A promise settles once, so in later rounds this does nothing.
    await after(() => first.resolve({ state: 'starting', name: 'Study' }))
    return screen.queryByRole('status')?.textContent
  }
  expect(await shown({ state: 'working', name: 'Study' })).toBe('Reachable as Study · working on something now')
  expect(await shown({ state: 'working', name: 'Attic' })).toBe(
    'Reachable as Attic · working on something now. It will be called Study when that is done.',
  )
  expect(await shown({ state: 'error', name: null })).toBe('Not reachable: the Letta listener stopped.')
  expect(await shown({ state: 'off', name: null })).toBeUndefined()
  // ' Study ' is the saved name with spaces around it and sends nothing; the empty name differs
  // and is sent. Hence the single update.
  for (const name of [' Study ', '']) {
    type('Name on Letta', name)
    await after(() => fireEvent.blur(screen.getByLabelText('Name on Letta')))
  }
  expect(calls('updateSettings').slice(1)).toEqual([[{ computerName: '' }]])
})
