/*
 * Runs the whole skills screen against a bridge whose replies each test sets, then checks roles,
 * labels and visible text as well as the calls that reached the bridge. `open` supplies default
 * lists, which a test replaces by passing replies of its own. Rows are found by their `details`
 * button, so a folded list counts as having none.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { CatalogSkill, SkillSummary } from '../../bridge/requests/skills.ts'
import { CATALOG } from '../../bridge/services/skill-catalog.ts'
import { type Replies, sampleChat } from '../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press, submit, type } from '../ui/fixture/screen.tsx'
import { SkillsView } from './skills-view.tsx'

const NOTHING = { programs: [], secrets: [], setup: null }
/**
 * Leaves `needs` out unless `change` brings it, so such a skill asks for no program lookup.
 */
const added = (name: string, change: Partial<SkillSummary> = {}): SkillSummary => ({
  ...{ id: name, name, description: `About ${name}`, path: name, source: 'agent' },
  ...change,
})
const offered = (name: string, description: string, needs: CatalogSkill['needs'] = NOTHING): CatalogSkill => ({
  ...{ name, description, needs, group: 'tools', icon: null },
  source: { ...CATALOG, path: `tools/${name}` },
})

const open = (replies: Replies = {}) =>
  openScreen(<SkillsView />, {
    // One from each of three sources: `here` gets no remove button, and `basics` is counted apart
    // as built in, so it isn't among the first rows.
    listSkills: () => [added('tea'), added('here', { source: 'project' }), added('basics', { source: 'bundled' })],
    listSkillCatalog: () => [
      offered('PDF', 'Reads documents'),
      offered('pdf-forms', 'Fills forms'),
      offered('tea', ''),
    ],
    ...replies,
  })
const row = (name: string) => within(button(`${name} details`).closest('li')!)
const rows = () => screen.queryAllByRole('button', { name: / details$/ }).map(one => one.getAttribute('aria-label'))
const pressIn = (name: string, action: string) =>
  after(() => fireEvent.click(row(name).getByRole('button', { name: action })))

test('the collection is searched while it is folded away, and the folds are remembered', async () => {
  await open()
  expect(rows()).toEqual(['tea details', 'here details'])
  expect(row('here').queryByText('Remove')).toBeNull()
  await press('1 built-in skill')
  screen.getByText('About basics')
  await press('Added skills 2')
  // Each word has to match, whatever its case or the spaces around it: `pdf-forms` has the first
  // word but lacks `READ`.
  type('Search skills', ' pdf  READ')
  expect(rows()).toEqual(['PDF details'])
  // No single skill has both words, and the message repeats the query without its trailing space.
  type('Search skills', 'pdf tea ')
  screen.getByText('No skills match "pdf tea".')
  type('Search skills', '')
  expect(rows()).toEqual([])
  await press("Letta's collection 3")
  expect(row('tea').getByRole<HTMLButtonElement>('button', { name: 'Added' }).disabled).toBe(true)
  expect(['added', 'collection'].map(name => localStorage.getItem(`tallowmere.skills.${name}`))).toEqual([
    'closed',
    'open',
  ])
})

test('one skill is added at a time, for whom the person chose', async () => {
  // Left pending so that the screen can be checked while the install still runs.
  const install = Promise.withResolvers<{ name: string }>()
  const { calls, replies } = await open({ installSkill: () => install.promise })
  await press("Letta's collection 3")
  type('From a GitHub link', 'https://github.com/o/r')
  type('Ask anna to make one', 'Juggling')
  await submit('From a GitHub link')
  // This second submit must not reach the bridge: the calls compared below hold a single entry for
  // the link.
  await submit('From a GitHub link')
  const enabled = screen
    .getAllByRole<HTMLButtonElement>('button', { name: /^(Add|Remove|Ask)$/ })
    .filter(one => !one.disabled)
  expect(enabled.map(one => one.textContent)).toEqual(['Ask'])
  await after(() => install.resolve({ name: 'r' }))
  expect(screen.getByRole('status').textContent).toBe('Added "r" for anna.')
  expect(screen.getByLabelText<HTMLInputElement>('From a GitHub link').value).toBe('')

  await press('For all agents on this computer', 'radio')
  await pressIn('PDF', 'Add')
  // Still "r", though PDF was pressed: the name comes from the bridge's reply, and the promise
  // settled earlier answers this call as well.
  expect(screen.getByRole('status').textContent).toBe('Added "r" for all agents on this computer.')
  expect(calls('installSkill')).toEqual([
    [{ url: 'https://github.com/o/r', target: 'agent', agentId: 'anna' }],
    [{ source: { ...CATALOG, path: 'tools/PDF' }, target: 'computer', agentId: 'anna' }],
  ])
  // The added skills are read at the start and once after each of the two installs, 1 + 2 = 3; the
  // collection isn't read again.
  expect([calls('listSkills').length, calls('listSkillCatalog').length]).toEqual([3, 1])

  replies.installSkill = () => Promise.reject(new Error('No such luck.'))
  await pressIn('PDF', 'Add')
  // `change` clears the notice before its work begins, so the earlier success doesn't stay beside
  // the failure.
  expect([failure(), screen.queryByRole('status')]).toEqual(['No such luck.', null])
})

test('a wordy skill shows what it needs, and can be removed', async () => {
  // `constructor` is a name that plain objects inherit, and the reply below leaves it out: it has
  // to show as not looked up, neither found nor missing.
  const needs = { programs: ['jq', 'qpdf', 'constructor'], secrets: ['A_KEY'], setup: `**Get it** ${'x'.repeat(5000)}` }
  const many = { ...NOTHING, programs: Array.from({ length: 30 }, (_, index) => `p${index}`) }
  const { calls } = await open({
    listSkills: () => [added('wordy', { description: 'y'.repeat(5000), source: 'global', needs })],
    listSkillCatalog: () => [offered('many', '', many)],
    checkPrograms: () => ({ jq: true, qpdf: false }),
    removeSkill: () => {},
  })
  // The two lists together name 3 + 30 = 33 programs, more than the 20 that one lookup takes.
  expect(calls('checkPrograms').at(-1)![0]).toHaveLength(20)
  row('wordy').getByText('needs setup')
  await press('wordy details')
  row('wordy').getByText('All agents on this computer')
  expect(screen.getByText(/^Needs:/).textContent).toBe('Needs:jq ✓qpdf · not installedconstructorA_KEY')
  await press('How to set it up')
  expect(screen.getByText('Get it').tagName).toBe('STRONG')
  await press('Remove')
  expect(screen.getByRole('status').textContent).toBe('Removed "wordy".')
})

test('asking sends the request alone, and what was being written stays', async () => {
  const { get, store, calls } = await open({ sendMessage: () => sampleChat('main:anna') })
  // Both stand in the very chat that the request goes to, so losing them or sending them along
  // would show.
  const unsent = {
    drafts: { 'main:anna': 'Half a thought' },
    attachments: { 'main:anna': [{ kind: 'text' as const, name: 'a.txt', text: 'Private' }] },
  }
  await after(() => store.setState({ ...unsent, view: 'skills' }))
  type('Ask anna to make one', ' Juggling ')
  await press('Ask')
  expect(get()).toMatchObject({ ...unsent, view: 'chat', activeId: 'main:anna' })
  const [sent] = calls('sendMessage')[0]!
  expect(sent.text).toMatch(/^Please create a new skill for yourself\.\n\nWhat it should help with: Juggling\n\nPut it/)
  expect(sent.attachments ?? []).toEqual([])
})

test('lists that fail say so; on Ruror Oviva the computer is no choice', async () => {
  await open({
    getConnection: () => ({ status: 'ready', backend: 'cloud', detail: '', providers: true }),
    listSkills: () => Promise.reject(new Error('No memory.')),
    listSkillCatalog: () => Promise.reject(new Error('No GitHub.')),
  })
  expect(screen.getAllByRole('alert').map(one => one.textContent)).toEqual(['No memory.', 'No GitHub.'])
  // A list that couldn't be read must not pass for an empty one.
  expect(screen.queryByText('None yet. Add one below.')).toBeNull()
  expect(screen.getAllByRole('radio')).toHaveLength(1)
})
