/*
 * Tests the follow-ups panel as a person uses it, with a faked bridge behind it, along with the
 * consent rule and the origin line as plain functions. Most cases open the panel with a prepared
 * view, press and type, then compare what reached the bridge with what is on the screen. The main
 * concerns are that consent fits the exact settings, that a change carries the right revision, and
 * that typed text isn't lost.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  DEFAULT_FOLLOWUP_POLICY,
  type Followup,
  type FollowupPolicy,
  type FollowupsView,
} from '../../bridge/records/followups.ts'
import { after, button, failure, openScreen, press, submit, type } from '../ui/fixture/screen.tsx'
import { needsFollowupConsent } from './consent.ts'
import { IntentionsPanel } from './intentions-panel.tsx'
import { originLine } from './item-card.tsx'

const ON: FollowupPolicy = {
  ...DEFAULT_FOLLOWUP_POLICY,
  enabled: true,
  semanticModel: 'a/b',
  topicExclusions: ['golf'],
}

/**
 * The base item for the cases below. It is a candidate, so its card offers "Activate", and its
 * expiry on 2099-01-01 is what the test of the dates runs against.
 */
const exam = {
  ...{ id: 'f1', revision: 3, summary: 'Exam', action: 'Ask', origin: 'classifier_proposed', adoptedBy: null },
  ...{ lifecycle: 'candidate', dispatch: 'not-requested', notBefore: null, expiresAt: '2099-01-01T00:00:00Z' },
} as Followup

const view = (policy: FollowupPolicy, items: Followup[] = []) =>
  ({
    policy,
    items,
    status: 'Fine.',
    audienceReason: 'Private.',
    capture: { available: true, reason: 'On.', model: null, usedToday: 1, limit: 40, archiveFailures: 2 },
  }) as FollowupsView

const tick = (label: RegExp) => after(() => fireEvent.click(screen.getByText(label)))

// Each row changes ON and says whether that asks for new consent. A lower check limit, one more
// excluded topic or another time zone lets nothing more be read, and a higher dailyLimit doesn't
// count while proactive is off. Topics are compared exactly: replacing 'golf' with 'Golf' drops an
// exclusion and so needs consent.
test.for<[Partial<FollowupPolicy>, boolean]>([
  [{ enabled: false, semanticModel: 'c/d' }, false],
  [{ dailyClassifierLimit: 39, topicExclusions: ['tax', 'golf'], dailyLimit: 5, timezone: 'Asia/Tokyo' }, false],
  [{ dailyClassifierLimit: 41 }, true],
  [{ topicExclusions: ['Golf'] }, true],
  [{ semanticModel: 'c/d' }, true],
  [{ proactive: true }, true],
])('the change %o needs consent: %s', ([change, isNeeded]) => {
  expect(needsFollowupConsent(ON, { ...ON, ...change })).toBe(isNeeded)
})

test('consent holds for exactly what was on the form, and the settings are saved tidily', async () => {
  const saved: FollowupPolicy[] = []
  const { store } = await openScreen(<IntentionsPanel />, {
    getFollowups: () => view(saved[0] ?? DEFAULT_FOLLOWUP_POLICY),
    // push returns the new length, so one less is the index of the policy just saved, which is
    // sent back as the current one.
    saveFollowupPolicy: (_agentId, _chatId, policy) => view(saved[saved.push(policy) - 1]!),
  })
  await after(() => store.setState({ models: [] }))
  await tick(/^Enable conversational/)
  type('Model for noticing', ' a/b ')
  await tick(/^I understand/)
  expect(button('Save settings').disabled).toBe(false)
  // Typed after the box was ticked. The acknowledgement belongs to the earlier settings, so the
  // submit has to be refused until the box is ticked again.
  type(/^Excluded topics/, ' golf \n\n')
  await submit(/^Excluded topics/)
  expect(failure()).toMatch(/^Review and acknowledge/)
  expect(button('Catch up on recent messages').disabled).toBe(true)

  await tick(/^I understand/)
  await press('Save settings')
  // The spaces around the model and the blank lines among the topics are gone: ' a/b ' is saved as
  // 'a/b', and ' golf \n\n' as one topic.
  expect(saved).toEqual([{ ...ON, timezone: expect.any(String) }])
  expect(screen.queryByRole('button', { name: 'Save settings' })).toBeNull()
  screen.getByText('Noticing: On. (1 of 40 checks today)')
  screen.getByText(/^2 temporary check conversations were not confirmed archived/)
})

test('an item is changed as it was shown, once, and a refusal loses nothing that was typed', async () => {
  const asked: unknown[][] = []
  // Left open on purpose, so that "Dismiss" is pressed while "Activate" is still under way. The
  // list of calls must then hold the adoption and nothing else.
  const answer = Promise.withResolvers<Followup>()
  const { replies } = await openScreen(<IntentionsPanel />, {
    getFollowups: () => Promise.reject(new Error('Not connected.')),
    changeFollowup: (_agentId, _chatId, ...change) => {
      asked.push(change)
      return answer.promise
    },
    updateFollowup: () => Promise.reject(new Error('STALE_REVISION')),
  })
  screen.getByText('Follow-ups unavailable on this connection.')
  // The first reading failed. Replacing the reply lets "Retry" succeed within the same mounted
  // panel.
  replies.getFollowups = () => view(ON, [exam])
  await press('Retry')

  await press('Edit')
  type('Summary', 'The driving test')
  // June 2099 lies after the item's expiry in January 2099, so the form refuses it with a message
  // of its own. With the field empty, the next submit gets as far as the bridge and its refusal.
  type('Not before (optional)', '2099-06-01T09:00')
  await submit('Summary')
  expect(failure()).toBe('Expiry must be after the start.')
  type('Not before (optional)', '')
  await submit('Summary')
  expect(failure()).toBe('STALE_REVISION')
  screen.getByDisplayValue('The driving test')

  await press('Activate')
  await press('Dismiss')
  await after(() => answer.resolve(exam))
  expect(asked).toEqual([['f1', 3, 'adopt', undefined]])
  // The adoption succeeded, so the edit form of that item closes, although the two failed submits
  // had left it open.
  expect(screen.queryByDisplayValue('The driving test')).toBeNull()
  expect(originLine({ ...exam, adoptedBy: 'agent' })).toBe(
    'Originally noticed in what you wrote · Adopted by your companion',
  )
})

test.each([/^Tomorrow/, 'Save reminder time'])(
  'what is typed for a postponed follow-up can be saved: %s',
  async choice => {
    // Postponing answers with revision 4 and a new start. The open form must take over both and
    // keep the typed summary, otherwise the save would go out with revision 3.
    const later = { ...exam, revision: 4, notBefore: '2098-01-01T09:00:00Z' }
    const saved: unknown[][] = []
    await openScreen(<IntentionsPanel />, {
      getFollowups: () => view(ON, [exam]),
      changeFollowup: () => later,
      updateFollowup: (_agentId, _chatId, ...change) => {
        saved.push(change)
        return later
      },
    })
    await press('Edit')
    type('Summary', 'The driving test')
    await press('Remind later')
    type('Choose date and time', '2098-01-01T09:00')
    await press(choice)
    await submit('Summary')
    const fields = { summary: 'The driving test', notBefore: expect.stringMatching(/^2098-01-01T09:00/) }
    expect(saved).toEqual([['f1', 4, expect.objectContaining(fields)]])
  },
)

test('another follow-up takes the place of what is typed only when the person agrees', async () => {
  const tea = { ...exam, id: 'f2', summary: 'Tea' }
  await openScreen(<IntentionsPanel />, { getFollowups: () => view(ON, [exam, tea]), changeFollowup: () => exam })
  const pressAt = (name: string, button: string) =>
    after(() => fireEvent.click(within(screen.getByRole('article', { name })).getByText(button)))
  const edit = (name: string) => pressAt(name, 'Edit')
  await edit('Exam')
  // Nothing is typed by this.
  await pressAt('Exam', 'Remind later')
  await press(/^Tomorrow/)
  await edit('Tea')
  type('Summary', 'Tea with Ana')
  // The order matters: "Cancel" leaves the typed text for Tea in place, so the second round meets
  // the same question, and "Discard" then opens Exam.
  for (const [answer, summary] of [
    ['Cancel', 'Tea with Ana'],
    ['Discard', 'Exam'],
  ] as const) {
    await edit('Exam')
    await after(() => fireEvent.click(within(screen.getByRole('alertdialog')).getByText(answer)))
    screen.getByDisplayValue(summary)
  }
})

test('"Remind later" opens its box within sight', async () => {
  const shown: (string | null)[] = []
  const { scrollIntoView } = HTMLElement.prototype
  HTMLElement.prototype.scrollIntoView = function () {
    // Records the text of the element that was scrolled, which tells which one it was. The
    // expected text has no space before "Tomorrow" because textContent joins the legend and the
    // button directly.
    shown.push(this.textContent)
  }
  onTestFinished(() => {
    HTMLElement.prototype.scrollIntoView = scrollIntoView
  })
  await openScreen(<IntentionsPanel />, { getFollowups: () => view(ON, [exam]) })
  await press('Remind later')
  expect(shown).toEqual([expect.stringMatching(/^Remind later: ExamTomorrow/)])
})

test('of thousands of follow-ups only those in sight are drawn, and more as one comes to their end', async () => {
  // Filled by the stubbed observer's constructor, so the test can say itself when the end of the
  // list comes into sight.
  let report: (reports: { isIntersecting: boolean }[]) => void = () => {}
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(listener: typeof report) {
        report = listener
      }
      observe() {}
      disconnect() {}
    },
  )
  onTestFinished(() => void vi.unstubAllGlobals())
  const items = Array.from({ length: 100 }, (_, index) => ({ ...exam, id: `f${index}`, summary: `Exam ${index}` }))
  await openScreen(<IntentionsPanel />, { getFollowups: () => view(ON, items) })
  const drawn = () => screen.getAllByRole('article').length
  const counts = [drawn()]
  for (const isIntersecting of [false, true, true]) {
    await after(() => report([{ isIntersecting }]))
    counts.push(drawn())
  }
  // The list starts with 40. A report that the end is out of sight adds nothing, the next one
  // brings 80, and the last stops at the 100 that exist instead of 120.
  expect(counts).toEqual([40, 40, 80, 100])
})
