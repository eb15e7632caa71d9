/*
 * Drives the real handover service against an adapter that exists in memory, while the journals go
 * to a temporary folder. Each test calls played() for a fresh set, in which seen stands for the
 * live system, outcomes for what a read-back finds, and world for the switches and logs. A test
 * sets a failure or changes seen, calls the service, then compares the journal with what was
 * applied. The clock moves just when an inspection runs or a test sets it, so expiry times are
 * exact.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { HandoverAction, HandoverOutcome } from '../../../../bridge/records/handover.ts'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import type { RefusalReason } from '../../../../bridge/refusal.ts'
import { temporaryFolder } from '../../../../platform/temporary-folder.fixture.ts'
import type { HandoverAdapter, HandoverInspection, Stage } from './handover-adapter.ts'
import { createCutoverService } from './handover-service.ts'

/**
 * The order matters: the journal of a full run is compared with these two lists joined, so they
 * have to match the service's own order of steps.
 */
const FORWARD: HandoverAction[] = ['fence-source', 'configure-target', 'select-target', 'enable-target']
const BACKWARD: HandoverAction[] = ['fence-target', 'restore-source']

/**
 * What each step changes in the next inspection. configure-target changes nothing that an
 * inspection reports, and restore-source takes back both the fence of the source and the
 * selection.
 */
const EFFECTS: Record<HandoverAction, Partial<HandoverInspection>> = {
  'fence-source': { sourceFenced: true },
  'configure-target': {},
  'select-target': { selected: 'target' },
  'enable-target': { targetFenced: false },
  'fence-target': { targetFenced: true },
  'restore-source': { sourceFenced: false, selected: 'source' },
}

/**
 * Where a step breaks off. "before" leaves no trace, so it doesn't count as attempted; "half way"
 * counts as attempted but has no effect; "after" has its full effect though the call fails;
 * "reading back" fails in reconcile, once apply has succeeded.
 */
type Place = 'before' | 'half way' | 'after' | 'reading back'

function played() {
  const folder = temporaryFolder()
  const marks = { sourceFingerprint: 'source', targetFingerprint: 'target', targetDataMark: 'data' }
  const ends = { source: { connection: 'local', agentId: 'a' }, target: { connection: 'local', agentId: 'b' } }
  const receipt = { id: 'r', verified: true, capabilities: ['manual'], ...ends, ...marks } as RecoveryReceipt
  const rest = { sourceFenced: false, targetFenced: true, sourceIdle: true, targetIdle: true }
  const seen: HandoverInspection = { ...ends, ...marks, ...rest, selected: 'source', blockers: [] }
  const outcomes = new Map<string, HandoverOutcome>()
  const world = {
    now: 0,
    failing: '',
    isInDoubt: false,
    isSourceGone: false,
    canFinish: true,
    applied: [] as string[],
    stages: [] as Stage[],
  }
  // Fails once and clears itself first, so the rollback or resume that follows meets a working
  // adapter. Tests expect the service's message instead of this one.
  function failAt(action: HandoverAction, place: Place): void {
    if (world.failing !== `${action} ${place}`) return
    world.failing = ''
    throw new Error('Its own words.')
  }
  const adapter: HandoverAdapter = {
    receipt: () => structuredClone(receipt),
    async inspect(_receipt, stage) {
      // An inspection takes one second here, so a preview's expiry shows whether its time was
      // counted from before or after it.
      world.now += 1000
      world.stages.push(stage)
      // A copy, so that a step applied later can't change an inspection already handed out.
      return { ...seen }
    },
    isSourceGone: async () => world.isSourceGone,
    prepareToGoOn: async () => {},
    // An entry of either outcome counts, since it is made just after the "before" point.
    hasAttempted: ({ operationId }) => outcomes.has(operationId),
    async apply(action, { id }, operationId) {
      // Outside of the step's own failures, which would hide it.
      world.applied.push(`${action} ${service.get(id).steps.at(-1)?.outcome}`)
      failAt(action, 'before')
      outcomes.set(operationId, 'not-applied')
      failAt(action, 'half way')
      Object.assign(seen, EFFECTS[action])
      outcomes.set(operationId, 'applied')
      failAt(action, 'after')
    },
    isSourceAtRest: async () => seen.sourceFenced && seen.sourceIdle,
    finishEnabling: async () => world.canFinish,
    async reconcile(action, _journal, operationId) {
      failAt(action, 'reading back')
      // Without an entry nothing was begun, so it reads back as not applied. isInDoubt hides even
      // a known outcome.
      return world.isInDoubt ? 'unknown' : (outcomes.get(operationId) ?? 'not-applied')
    },
  }
  const service = createCutoverService(folder, adapter, { now: () => world.now })
  return { ...service, folder, receipt, seen, world }
}

test('every step has its intent on the disk first, and the copy is left alone once it is switched on', async () => {
  const { preview, confirm, rollback, world } = played()
  const { id, token } = await preview('r')
  expect(await confirm(token, ['manual', 'manual'])).toMatchObject({
    state: 'active',
    approvedCapabilities: ['manual'],
  })
  // The rollback starts from an active handover, so all four forward steps are already applied and
  // both backward ones still have to run.
  expect(await rollback(id)).toMatchObject({ state: 'rolled-back', direction: 'rollback', blockers: [] })
  // The outcome in each line is read back from the journal file during apply, so "intent" proves
  // that the step was saved before its change.
  expect(world.applied).toEqual([...FORWARD, ...BACKWARD].map(action => `${action} intent`))
  // One inspection for the preview and one before each of the four forward steps make five; the
  // closing check comes after enable-target was attempted, hence "enabling". The way back has two
  // steps and a closing check, which makes three.
  expect(world.stages).toEqual([...Array(5).fill('handover'), 'enabling', ...Array(3).fill('rollback')])
  await expect(rollback(id)).rejects.toThrow('No confirmed handover to roll back')
})

const PLACES: Place[] = ['before', 'half way', 'after', 'reading back']

// Six actions at four places give 24 cases. A forward failure rejects in confirm, so the chained
// rollback isn't reached; a backward one rejects in that rollback.
test.each([...FORWARD, ...BACKWARD].flatMap(action => PLACES.map(place => [action, place] as const)))(
  'a rollback leads out of a failure in %s, %s',
  async (action, place) => {
    const { preview, confirm, rollback, get, world, seen } = played()
    const { id, token } = await preview('r')
    world.failing = `${action} ${place}`
    await expect(confirm(token, []).then(() => rollback(id))).rejects.toThrow('Mutation response unknown')
    // A way back that has changed nothing leaves the handover as it stood.
    const [state, outcome, blockers] =
      action === 'fence-target' && place === 'before'
        ? ['active', 'not-applied', []]
        : ['blocked', 'unknown', [expect.stringMatching(/^Handover blocked\./)]]
    expect(get(id)).toMatchObject({ state, blockers })
    expect(get(id).steps.at(-1)).toMatchObject({ action, outcome })

    // The second call has to settle the open step by reading it back before it goes on.
    expect(await rollback(id)).toMatchObject({ state: 'rolled-back' })
    expect(seen).toMatchObject({ sourceFenced: false, targetFenced: true, selected: 'source' })
    // A backward step that reads back as not applied may be taken again, hence two entries. After
    // "after" or "reading back" it reads back as applied and is skipped, and forward steps aren't
    // repeated on the way back.
    const isRepeated = BACKWARD.includes(action) && (place === 'before' || place === 'half way')
    expect(world.applied.filter(step => step.startsWith(action))).toHaveLength(isRepeated ? 2 : 1)
    // Nothing was attempted, so the rollback just closes the journal: the one entry is the failed
    // call itself.
    if (action === 'fence-source' && place === 'before') expect(world.applied).toHaveLength(1)
  },
)

test('what is in doubt or undone is never tried again going forward', async () => {
  const { preview, confirm, rollback, resume, get, world } = played()
  const { id, token } = await preview('r')
  await expect(resume(id)).rejects.toThrow('No interrupted handover to resume')
  world.failing = 'fence-source after'
  await expect(confirm(token, [])).rejects.toThrow('Mutation response unknown')
  world.isInDoubt = true
  await expect(rollback(id)).rejects.toThrow('Resolve unknown operations before rollback')
  // The direction stays forward because the journal turns round after the last open step is
  // settled, not before.
  expect(get(id)).toMatchObject({ state: 'blocked', direction: 'forward' })
  Object.assign(world, { isInDoubt: false, failing: 'select-target half way' })
  await expect(resume(id)).rejects.toThrow('Mutation response unknown')
  // This resume reads select-target back as not applied and saves that. The next one finds no open
  // step, but stops at the saved outcome, hence the different message.
  await expect(resume(id)).rejects.toThrow('Mutation outcome unresolved; no automatic retry')
  await expect(resume(id)).rejects.toThrow('Mutation was not applied; start no blind retry')
  // fence-source, configure-target and select-target, once each: none of the refused calls applied
  // anything.
  expect(world.applied).toHaveLength(3)
})

test.each([true, false])('a copy that was switched on halfway is led to the end, whole: %s', async canFinish => {
  const { preview, confirm, resume, get, world, seen } = played()
  const { id, token } = await preview('r')
  Object.assign(world, { failing: 'enable-target half way', canFinish })
  await expect(confirm(token, [])).rejects.toThrow('Mutation response unknown')
  // The new data mark would stop a handover that hadn't reached enable-target. Here it must not
  // matter, while a source at work still must.
  Object.assign(seen, { targetDataMark: 'new words', sourceIdle: false })
  await expect(resume(id)).rejects.toThrow('Source must be fenced and idle')
  expect(get(id).state).toBe('blocked')
  seen.sourceIdle = true
  const { state, steps, blockers } = await resume(id)
  // The handover ends as active even when something stays off; the step then reads not-applied and
  // one blocker tells the person.
  expect([state, steps.at(-1)!.outcome === 'applied', blockers.length]).toEqual([
    'active',
    canFinish,
    canFinish ? 0 : 1,
  ])
})

test.each<[Partial<HandoverInspection>, string, RefusalReason?]>([
  [{ target: { connection: 'local', agentId: 'c' } }, 'Source/target identity mismatch'],
  [{ blockers: ['One', 'Two'] }, 'One; Two'],
  [{ sourceFingerprint: 'other' }, 'Source changed since the recovered snapshot', 'source-changed'],
  [{ targetDataMark: 'other' }, 'Target contains new user data; retained without rollback', 'copy-was-used'],
  [{ targetFingerprint: 'other' }, 'Recovery destination diverged or is not inactive'],
  [{ targetIdle: false }, 'Recovery destination diverged or is not inactive'],
  [{ selected: 'target' }, 'Recovery destination diverged or is not inactive'],
])('a preview that sees %j writes nothing', async (change, message, reason) => {
  const { preview, seen, folder } = played()
  Object.assign(seen, change)
  await expect(preview('r')).rejects.toMatchObject({ message, ...(reason && { reason }) })
  // The check comes before the first save, so a refused preview leaves no journal behind.
  expect(readdirSync(folder)).toEqual([])
})

test.each(['sourceFingerprint', 'targetDataMark'] as const)(
  'what was confirmed after a change of the %s holds no other handover back',
  async mark => {
    const { preview, confirm, get, seen, world } = played()
    const [first, second] = [await preview('r'), await preview('r')]
    const before = seen[mark]
    seen[mark] = 'other'
    await expect(confirm(first.token, [])).rejects.toHaveProperty('reason')
    // The change is noticed before the first step, so the service rolls back by itself with
    // nothing applied. Were the first journal left blocked, the second confirm would be refused.
    expect([get(first.id).state, world.applied]).toEqual(['rolled-back', []])
    seen[mark] = before
    expect(await confirm(second.token, [])).toMatchObject({ state: 'active' })
  },
)

test('nobody is switched on while the other still works', async () => {
  const { preview, confirm, rollback, resume, seen, world } = played()
  const { id, token } = await preview('r')
  const other = await preview('r')
  seen.sourceIdle = false
  await expect(confirm(token, [])).rejects.toThrow('Source must be fenced and idle before target activation')
  // Whoever deleted one of the two now would be left with a companion at rest.
  await expect(confirm(other.token, [])).rejects.toThrow(
    'Resolve the existing handover before starting another. It was cut off: continue it, or roll it back.',
  )
  Object.assign(seen, { sourceIdle: true, targetIdle: false })
  await expect(resume(id)).rejects.toThrow('Target writers started before activation')
  await expect(rollback(id)).rejects.toThrow('Target must be fenced and idle before restoring source')
  // The resume applied nothing, and the rollback got as far as fencing the target but not to
  // restoring the source.
  expect(world.applied).toEqual(['fence-source intent', 'fence-target intent'])
})

test('a token serves once, for a quarter of an hour after its inspection, and for one handover at a time', async () => {
  const { preview, confirm, rollback, get, world, folder, receipt } = played()
  const [late, first, second] = [await preview('r'), await preview('r'), await preview('r')]
  // The inspection ends at 1,000 and a quarter of an hour is 900,000 ms, which gives 901,000.
  expect(late.expiresAt).toBe(901_000)
  // At 902,000 the late token is one second over, while the first is at its very last valid
  // millisecond.
  world.now = first.expiresAt
  await expect(confirm(late.token, [])).rejects.toThrow('Handover preview expired or already consumed')
  // A refused capability doesn't use up the token: the next line confirms with the same one.
  await expect(confirm(first.token, ['channels'])).rejects.toThrow('Capability was not in the recovery preview')
  // Not awaited, so that the rollback meets the folder's lock while this is under way.
  const running = confirm(first.token, [])
  await expect(rollback(first.id)).rejects.toThrow('Another handover operation is running')
  await running
  // With the clock back at zero no token is too old, so the refusal comes from the journal's
  // state.
  world.now = 0
  await expect(confirm(first.token, [])).rejects.toThrow('already consumed')
  await expect(confirm(second.token, [])).rejects.toThrow(
    'Resolve the existing handover before starting another. To keep it, delete the companion that it put to rest',
  )
  // With its source gone, it could never be taken back.
  world.isSourceGone = true
  // Reaching the capability error shows that the standing handover no longer holds this one back,
  // without starting it.
  await expect(confirm(second.token, ['channels'])).rejects.toThrow('Capability was not in the recovery preview')
  await expect(preview('r')).rejects.toThrow('there is nothing to hand over')
  world.isSourceGone = false
  await rollback(first.id)
  receipt.snapshotId = 'other'
  await expect(confirm(second.token, [])).rejects.toThrow('Recovery receipt changed or is unverified')

  // A valid journal under another one's name: the ID inside has to match the file's.
  writeFileSync(join(folder, `${late.id}.json`), readFileSync(join(folder, `${first.id}.json`)))
  expect(() => get(late.id)).toThrow('Invalid handover journal')
  expect(() => get('../settings')).toThrow('Invalid handover ID')
})
