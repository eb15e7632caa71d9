/*
 * Runs the sign-in and its renewal against a cloud started for the test, with a browser that just
 * records the address it should open and a clock moved by hand. After signing in with `complete`,
 * the token tests make the cloud, the disk or the keyring fail, move the clock, and read the
 * tokens handed out, the expiry messages and the stored settings. The fixture's timers follow the
 * manual clock but requests take real time, so the effect of a refresh is awaited, often through
 * `eventually` or `settled`, before the clock moves on.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { type Cloud, startCloud } from '../../../platform/cloud/index.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { settingsFixture } from '../fixture/settings.ts'
import { callbackFromArgv } from './letta-oauth.ts'
import { LettaSignIn } from './letta-sign-in.ts'

const MINUTE = 60_000
const TOKEN_CALL = 'POST /api/oauth/token'

let cloud: Cloud
let clock: ManualClock
beforeEach(async () => {
  clock = new ManualClock()
  cloud = await startCloud({ now: clock.now })
  // Keeps expected warnings out of the output and lets tests count them.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(async () => {
  vi.restoreAllMocks()
  await cloud.close()
})

/**
 * The default `{}` puts a file on disk, so `written()` gives `{}` rather than null while nothing
 * has been stored.
 */
function fixture(stored: object = {}) {
  const profile = settingsFixture(stored)
  const opened: string[] = []
  const receiving = { count: 0 }
  const browser = {
    open: async (url: string) => void opened.push(url),
    receiveCallbacks() {
      receiving.count += 1
      return () => void (receiving.count -= 1)
    },
  }
  const signIn = new LettaSignIn({
    settings: profile.settings,
    browser,
    clock,
    service: () => ({ url: cloud.signInUrl, clientId: 'client-1' }),
    // The extra slashes must be gone from the `baseUrl` that `cloudAuth` gives.
    defaultApiUrl: () => `${cloud.apiUrl}//`,
  })
  const tokens: string[] = []
  signIn.onLettaAccessToken(token => tokens.push(token))
  const expired: string[] = []
  signIn.onLettaSignInExpired(message => {
    expired.push(message)
    // The renewal itself only reports the end; whoever listens has to remove the credential.
    profile.settings.keepLettaCredential(null)
  })
  const complete = async () => {
    const result = signIn.signInWithLetta()
    // The address is read without waiting, so `signInWithLetta` has to call the browser before it
    // first yields. The last one is taken, since an earlier attempt may have opened another.
    expect(signIn.deliverLettaCallback(cloud.authorize(opened.at(-1)!))).toBe(true)
    return result
  }
  return { ...profile, signIn, browser, opened, receiving, tokens, expired, complete }
}

/** Lets a refresh that the clock has started come to its end: a next one is then planned, or the sign-in is gone. */
const settled = (expired: string[]) => eventually(() => expect(clock.waits.length + expired.length).toBeGreaterThan(0))

describe('signing in', () => {
  test('goes through the browser and comes back as an opened address', async () => {
    const { signIn, settings, opened, receiving, tokens, open } = fixture({
      backend: 'cloud',
      connectionRevision: 'old',
    })
    const result = signIn.signInWithLetta()
    await expect(signIn.signInWithLetta()).rejects.toThrow('A sign-in is already waiting in your browser.')
    expect([opened.length, receiving.count]).toEqual([1, 1])

    const callback = cloud.authorize(opened[0]!).replace('letta-mobile://oauth', 'LETTA-MOBILE://OAuth')
    // A foreign state is turned away without ending the wait: the right callback still completes
    // the sign-in afterwards.
    expect(signIn.deliverLettaCallback(callback.replace('state=', 'state=not'))).toBe(false)
    expect(signIn.deliverLettaCallback('https://letta.example/oauth/callback')).toBe(false)
    expect(signIn.deliverLettaCallback(callbackFromArgv(['tallowmere', '--hidden', callback])!)).toBe(true)

    const credential = await result
    expect(tokens).toEqual([credential.accessToken])
    // Read by a second store, so it proves the credential is on disk.
    expect(open().getLettaCredential()).toEqual(credential)
    expect(settings.getSettings().connectionRevision).not.toBe('old')
    expect(receiving.count).toBe(0)
    expect(await signIn.cloudAuth()).toEqual({ baseUrl: cloud.apiUrl, token: credential.accessToken })
    expect(signIn.deliverLettaCallback(callback)).toBe(false)
  })

  type Fixture = ReturnType<typeof fixture>
  const answer = ({ signIn, opened }: Fixture, cancel = false) =>
    void signIn.deliverLettaCallback(cloud.authorize(opened[0]!, { cancel }))
  test.each<[string, (f: Fixture) => void, string]>([
    ['a no in the browser', f => answer(f, true), 'Sign-in was cancelled.'],
    ['a cancel', f => f.signIn.cancelLettaSignIn(), 'Sign-in was cancelled.'],
    [
      'a cancel while the service is silent',
      f => {
        // The service never answers, so the cancel has to end the exchange itself.
        cloud.fail(TOKEN_CALL, 'silence')
        answer(f)
        f.signIn.cancelLettaSignIn()
      },
      'Sign-in was cancelled.',
    ],
    ['ten minutes', () => clock.advance(10 * MINUTE), 'Sign-in timed out. Try again.'],
    [
      'a busy service',
      f => {
        cloud.fail(TOKEN_CALL, { status: 429, error: 'slow_down', detail: 'Too many' })
        answer(f)
      },
      'Ruror Oviva is having trouble (',
    ],
    [
      'an answer without tokens',
      f => {
        cloud.fail(TOKEN_CALL, { text: 'ok' })
        answer(f)
      },
      'Ruror Oviva returned an incomplete sign-in response.',
    ],
    [
      'a missing keyring',
      f => {
        f.keyring.state = 'missing'
        answer(f)
      },
      'has no protected storage',
    ],
  ])('ends with %s, and can begin again', async (_, trouble, message) => {
    const f = fixture()
    const result = f.signIn.signInWithLetta()
    trouble(f)
    await expect(result).rejects.toThrow(message)
    // Whatever went wrong, it no longer listens for a callback, has handed out no token and has
    // left the file alone.
    expect([f.receiving.count, f.tokens, f.written()]).toEqual([0, [], {}])
    f.keyring.state = 'open'
    await f.complete()
    expect(f.settings.getSettings().hasLettaSignIn).toBe(true)
  })

  test('changes nothing when the person comes back at a bad moment', async () => {
    const f = fixture()
    // This function runs before anything is stored, so its throw leaves no trace.
    const result = f.signIn.signInWithLetta(() => {
      throw new Error('Not now.')
    })
    answer(f)
    await expect(result).rejects.toThrow('Not now.')
    expect([f.tokens, f.written()]).toEqual([[], {}])
  })

  test('says so when there is no browser', async () => {
    const { signIn, browser } = fixture()
    browser.open = () => Promise.reject(new Error('xdg-open is missing'))
    await expect(signIn.signInWithLetta()).rejects.toThrow("Tallowmere couldn't open your browser: xdg-open is missing")
  })
})

describe('the token', () => {
  test('is renewed 5 minutes before its end, for the same account', async () => {
    const { complete, settings, tokens, open } = fixture()
    await complete()
    const { connectionRevision } = settings.getSettings()
    // A token lasts 60 minutes and is renewed 5 minutes before its end: nothing happens 1 ms short
    // of minute 55, a refresh at 55.
    clock.advance(55 * MINUTE - 1)
    expect(tokens).toHaveLength(1)
    clock.advance(1)
    await eventually(() => expect(tokens).toHaveLength(2))
    expect(open().getLettaCredential()?.accessToken).toBe(tokens[1])
    // A renewal must not look like another account, whereas a new sign-in changes the revision.
    expect(settings.getSettings().connectionRevision).toBe(connectionRevision)
  })

  test('is renewed once for all who ask, also after a sleep', async () => {
    const { complete, signIn, tokens, expired } = fixture()
    const first = await complete()
    // The delay keeps the first refresh under way while the others ask, so they meet it and share
    // its result.
    cloud.fail(TOKEN_CALL, { delayMs: 50 })
    // A refresh token serves once: a second refresh with it would end the sign-in.
    clock.sleep(8 * 60 * MINUTE)
    signIn.checkLettaSignInAfterWake()
    const asked = await Promise.all([signIn.currentLettaAccessToken(), signIn.cloudAuth().then(auth => auth.token)])
    expect(asked).toEqual([tokens[1], tokens[1]])
    expect(tokens[1]).not.toBe(first.accessToken)
    expect([tokens.length, expired]).toEqual([2, []])
  })

  test('is waited for when the application ends, but not for long', async () => {
    const { complete, signIn, tokens, open } = fixture()
    await complete()
    cloud.fail(TOKEN_CALL, { delayMs: 50 })
    clock.sleep(58 * MINUTE)
    signIn.checkLettaSignInAfterWake()
    await signIn.whenRenewed()
    expect(tokens).toHaveLength(2)
    expect(open().getLettaCredential()?.accessToken).toBe(tokens[1])

    cloud.fail(TOKEN_CALL, 'silence')
    clock.sleep(58 * MINUTE)
    signIn.checkLettaSignInAfterWake()
    const ended = signIn.whenRenewed()
    // `whenRenewed` gives up after 2000 ms on this clock. It has to be called before the clock
    // moves, or its limit would start later and not run out.
    clock.advance(2000)
    await ended
    expect(tokens).toHaveLength(2)
  })

  test('is dropped when it arrives after the sign-out', async () => {
    const { complete, signIn, tokens, written } = fixture()
    const credential = await complete()
    cloud.fail(TOKEN_CALL, { delayMs: 100 })
    clock.sleep(58 * MINUTE)
    const late = signIn.currentLettaAccessToken()
    cloud.fail('POST /api/oauth/revoke', { status: 503 })
    await signIn.signOutOfLetta()
    // The credential it was started with is gone, so the late answer is neither stored nor
    // published, and no timer is left behind.
    expect(await late).toBeNull()
    expect(tokens).toEqual([credential.accessToken])
    expect(written()).not.toHaveProperty('lettaOAuth')
    expect(clock.waits).toEqual([])
    await expect(signIn.cloudAuth()).rejects.toThrow('Sign in to Ruror Oviva first.')
  })

  test('is asked for ever more slowly while the service is in trouble, and the old one serves to its end', async () => {
    const { complete, signIn, settings, tokens, expired } = fixture()
    const { accessToken } = await complete()
    const endTrouble = cloud.fail(TOKEN_CALL, { status: 503 }, 100)
    clock.advance(55 * MINUTE)
    const waits: number[] = []
    for (let n = 0; n < 5; n += 1) {
      await settled(expired)
      waits.push(clock.waits[0]! / 1000)
      // Asking in between tries again without doubling the pause, so the row goes on with 240. The
      // token has 4 minutes left, well above the 30 seconds it needs to be handed out.
      if (n === 1) expect(await signIn.currentLettaAccessToken()).toBe(accessToken)
      clock.advance(clock.waits[0]!)
    }
    expect(waits).toEqual([60, 120, 240, 300, 300])
    await settled(expired)

    settings.updateSettings({ apiKey: 'of another account' })
    // It is minute 72 and the token ended at 60. The API key must not step in, as it belongs to
    // another account.
    await expect(signIn.cloudAuth()).rejects.toThrow("Tallowmere couldn't renew your Letta sign-in just now.")
    endTrouble()
    expect(await signIn.currentLettaAccessToken()).toBe(tokens[1])
    expect(console.warn).toHaveBeenCalledWith(
      '[tallowmere] Letta token refresh failed: Ruror Oviva is having trouble (HTTP 503). Retrying.',
    )
  })

  test('comes within seconds of the network, for who writes right after a night', async () => {
    const { complete, signIn, tokens, expired } = fixture()
    await complete()
    // The service may have handled a refresh whose reply was lost. Without rotation the same
    // refresh token can serve again.
    cloud.setRotation(false)
    cloud.fail(TOKEN_CALL, 'drop reply', 2)
    clock.sleep(600 * MINUTE)
    signIn.checkLettaSignInAfterWake()
    for (let n = 0; n < 2; n += 1) {
      await settled(expired)
      // No answer at all counts as offline: the pause stays at 5 seconds and doesn't grow.
      expect(clock.waits).toEqual([5_000])
      clock.advance(5_000)
    }
    await eventually(() => expect(tokens).toHaveLength(2))
    // The first failure came from the wake check and is logged; the failed retry stays silent.
    expect(console.warn).toHaveBeenCalledOnce()
  })

  test('that Letta has revoked ends the sign-in at once, on a full disk too', async () => {
    const { complete, expired, settings, fillDisk } = fixture()
    cloud.revoke((await complete()).refreshToken)
    fillDisk()
    clock.advance(55 * MINUTE)
    await settled(expired)
    expect(expired).toEqual([
      'Your Letta sign-in has expired (This sign-in is no longer valid.). Sign in again in Settings.',
    ])
    expect([settings.getSettings().hasLettaSignIn, clock.waits]).toEqual([false, []])
  })

  // Three refusals at least a minute apart are needed, and the token must have ended. Asked at -5
  // minutes, the retries fall at -4, -2 and 2: the third refusal comes at -2, before the end, so
  // the one at 2 decides. Asked at 0, they fall at 1 and 3, and the third decides.
  test.each([
    ['not before its time', 55, [-5, -4, -2, 2]],
    ['not in a hurry', 60, [0, 1, 3]],
  ])('refused without a reason ends the sign-in, but %s', async (_, firstAsked, minutes) => {
    const { complete, signIn, expired } = fixture()
    const { expiresAt } = await complete()
    cloud.fail(TOKEN_CALL, { status: 401 }, 100)
    clock.sleep(firstAsked * MINUTE)
    // Refusals at one moment count as one, so asking three times must not end the sign-in.
    for (let n = 0; n < 3; n += 1) await signIn.currentLettaAccessToken()
    const refusedAt = [clock.now()]
    while (expired.length === 0) {
      clock.advance(clock.waits[0]!)
      refusedAt.push(clock.now())
      await settled(expired)
    }
    expect(refusedAt.map(time => (time - expiresAt) / MINUTE)).toEqual(minutes)
    expect(expired).toEqual(['Your Letta sign-in has expired (HTTP 401). Sign in again in Settings.'])
  })

  test('that the keyring refuses ends the sign-in', async () => {
    const { complete, expired, keyring } = fixture()
    await complete()
    // The renewed token can't be sealed, and the next one would be lost the same way, so the
    // sign-in ends instead of being retried.
    keyring.encryptString = () => {
      throw new Error('locked')
    }
    clock.advance(55 * MINUTE)
    await settled(expired)
    expect(expired[0]).toMatch(/^Tallowmere can't keep your Letta sign-in on this computer: .* once protected storage/)
  })

  test('that a full disk refuses serves all the same, and is written when there is room', async () => {
    const { complete, signIn, tokens, expired, fillDisk, open } = fixture()
    await complete()
    const makeRoom = fillDisk()
    clock.advance(55 * MINUTE)
    await eventually(() => expect(tokens).toHaveLength(2))
    // The second refresh works from the token held in memory, since the file still has the first.
    clock.advance(55 * MINUTE)
    await eventually(() => expect(tokens).toHaveLength(3))
    expect(await signIn.currentLettaAccessToken()).toBe(tokens[2])
    makeRoom()
    // Room alone writes nothing: the file that came back has the first token.
    expect(open().getLettaCredential()?.accessToken).toBe(tokens[0])
    // The renewal's timer runs for at most 5 minutes, and its check writes held settings before it
    // looks at the token.
    clock.advance(5 * MINUTE)
    expect(open().getLettaCredential()?.accessToken).toBe(tokens[2])
    expect(expired).toEqual([])
  })
})

test('the service is the one that the build or the environment names', async () => {
  const { settings, browser, opened } = fixture()
  onTestFinished(() => void vi.unstubAllEnvs())
  // No service is passed, and the variables are set after this line, so they must be read when a
  // sign-in starts.
  const signIn = new LettaSignIn({ settings, browser })
  vi.stubEnv('TALLOWMERE_LETTA_SIGN_IN_URL', '')
  await expect(signIn.signInWithLetta()).rejects.toThrow(
    "This build of Tallowmere doesn't know the address of Letta's sign-in. Set TALLOWMERE_LETTA_SIGN_IN_URL to give it.",
  )
  vi.stubEnv('TALLOWMERE_LETTA_SIGN_IN_URL', cloud.signInUrl)
  vi.stubEnv('TALLOWMERE_LETTA_OAUTH_CLIENT_ID', ' mine ')
  const result = signIn.signInWithLetta()
  // The refused attempt opened no browser, so the first address belongs to this one.
  signIn.deliverLettaCallback(cloud.authorize(opened[0]!))
  expect(await result).toMatchObject({ kind: 'oauth' })
  expect(new URL(opened[0]!).searchParams.get('client_id')).toBe('mine')
})
