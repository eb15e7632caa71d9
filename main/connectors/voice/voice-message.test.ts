/*
 * Runs the voice tool from sign-in to saved file against a speech service on loopback, with a
 * clock that moves only when told. signedInVoice sets up certificate, service and connector, and
 * its say calls the tool and steps through the polling waits, so three minutes of waiting take
 * none. Tests replace service.status to script the answers, then read from orders and downloads
 * what the service was asked. The last test needs none of this and calls parseVoices directly.
 */
import { readFileSync } from 'node:fs'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { loopbackCertificate } from '../../../platform/loopback.fixture.ts'
import { connectorsFixture, textOf } from '../fixture/connectors.ts'
import { speechService, VOICES, wav } from '../fixture/speech-service.ts'
import { parseVoices } from './server-answers.ts'

async function signedInVoice() {
  const certificate = await loopbackCertificate()
  const trusted = getCACertificates()
  // This replaces the trusted certificates of the whole process, so the former list is put back
  // after each test.
  setDefaultCACertificates([certificate.cert])
  onTestFinished(() => setDefaultCACertificates(trusted))
  const service = await speechService(certificate)
  // The sign-in page is fetched at once instead of being shown in a browser, so signInConnector
  // can complete without a person.
  const fixture = connectorsFixture({ openExternal: async address => void (await fetch(address)) })
  const { connectors, clock } = fixture
  const id = fixture.add({ name: 'ElevenLabs', url: service.url, preset: 'elevenlabs' })
  await connectors.signInConnector(id)

  /** Lets each wait between two polls pass, and notes it. */
  async function say(args: Record<string, unknown>, signal?: AbortSignal) {
    let isDone = false
    const result = (await fixture.tool('voice_message')).call(args, signal).finally(() => {
      isDone = true
    })
    const waited: number[] = []
    for (;;) {
      // A poll waits at most 10 seconds, so a longer wait on the clock is a time limit and must
      // not be advanced. While no wait is pending, waits[0] is undefined, the comparison is false,
      // and the loop keeps looking.
      await eventually(() => expect(isDone || clock.waits[0]! <= 10_000).toBe(true))
      if (isDone) return { ...(await result), text: textOf(await result), waited }
      waited.push(clock.waits[0]!)
      clock.advance(clock.waits[0]!)
    }
  }
  return { ...fixture, service, id, say }
}

test('a voice message is made, waited for and fetched', async () => {
  const { connectors, service, id, say, tool } = await signedInVoice()
  expect(await connectors.testConnector(id)).toMatchObject([
    { name: 'voice_message', enabled: true, group: 'Voice messages' },
    { name: 'creative_list_voices', enabled: false, group: 'Find and design voices' },
    { enabled: false },
    { enabled: false },
  ])
  const statuses = [{ poll_after_seconds: 30 }, { poll_after_seconds: 0.2 }, service.status()]
  // Each poll takes one status off the list, so the run completes at the third poll.
  service.status = () => statuses.shift()!
  const { text, waited } = await say({ text: ' Good night. ' })
  const [, path] =
    /^Voice message sent\. Audio saved as: (.+\.wav)\nOpen in ElevenLabs: https:\/\/speech\.example\/flow$/.exec(text)!
  expect(readFileSync(path!)).toEqual(wav())
  // Before the first poll there is no status, which gives 2 seconds. The 30 asked for is then cut
  // to 10, and the 0.2 raised to 1.
  expect(waited).toEqual([2000, 10_000, 1000])
  expect(service.orders).toMatchObject([
    { prompt: 'Good night.', voice_id: VOICES[0]!.voice_id, model_id: 'eleven_v3' },
  ])
  // The audio is first asked for without the token, and again with it only after that.
  expect(service.downloads.map(({ headers }) => 'authorization' in headers)).toEqual([false, true])
  expect((await tool('voice_message')).description).toMatch(/\[sighs\]\.$/)

  connectors.setConnectorVoice(id, (await connectors.listConnectorVoices(id))[1]!)
  connectors.setConnectorVoiceModel(id, 'eleven_v4')
  expect((await tool('voice_message')).description).toMatch(/suits the moment\. Your usual voice: Sorrel\.$/)
  service.status = () => ({ has_failures: true, api_key: 'abc' })
  expect(await say({ text: 'Again' })).toMatchObject({
    isError: true,
    text: `ElevenLabs couldn't make the voice message: {"has_failures":true,"api_key":"[redacted]"}`,
  })
  expect(service.orders[1]).toMatchObject({ voice_id: VOICES[1]!.voice_id, model_id: 'eleven_v4' })
})

test('the token follows no redirect to another host, and audio that is too large is left there', async () => {
  const { service, say } = await signedInVoice()
  service.status = () => ({ all_completed: true, at: `${service.audioUrl}/away and ${service.audioUrl}/huge.mp3` })
  const { text, isError } = await say({ text: 'Hello' })
  expect(text).toMatch(
    /^The voice message is ready in ElevenLabs, but Tallowmere couldn't download it\.\nOpen in .*\n\{"all_completed"/,
  )
  expect(isError).toBeUndefined()
  const asked = service.downloads.map(({ url, headers }) => `${url} ${'authorization' in headers}`)
  // The status names /away first, yet /huge.mp3 is asked for before it. The last request follows
  // the redirect from /away and must carry no authorization header, even though the request before
  // it did.
  expect(asked).toEqual(['/huge.mp3 false', '/huge.mp3 true', '/away false', '/away true', '/speech.wav false'])
})

test('nothing to say, a service that never finishes, and a Stop', async () => {
  const { service, say } = await signedInVoice()
  expect(await say({ text: ' ' })).toMatchObject({ isError: true, text: 'Nothing to say: pass the text to speak.' })
  expect(service.orders).toEqual([])
  service.status = () => ({ poll_after_seconds: 10 })
  const slow = await say({ text: 'Hello' })
  expect(slow.text).toBe('ElevenLabs is taking too long. Try again in a moment.')
  // One wait of 2 seconds and 17 of 10 make 172, still under the limit of 180, so one more wait
  // begins: 1 + 18 = 19.
  expect(slow.waited).toHaveLength(19)
  const stop = new AbortController()
  // The signal is aborted while the first status is being answered, so no second wait may begin.
  service.status = () => ({ stopped: stop.abort() })
  expect(await say({ text: 'Hello' }, stop.signal)).toMatchObject({ isError: true, waited: [2000] })
})

test('voices are read from records at any depth, else from lines', () => {
  // The id "a" comes twice: the later name wins, and the voice is listed once. The sample nested
  // inside the first record counts as a voice of its own.
  const records = {
    page: [
      { voiceId: 'a', name: 'Old', samples: [{ id: 's', name: 'Sample' }] },
      { id: 'a', name: 'New' },
    ],
  }
  expect(parseVoices(JSON.stringify(records))).toEqual([
    { id: 'a', name: 'New' },
    { id: 's', name: 'Sample' },
  ])
  const [one, two] = VOICES.map(({ voice_id }) => voice_id)
  expect(parseVoices(`Your voices\n- Rowan (voice_id: ${one})\nid=${two} | Name: Sorrel - calm, premade`)).toEqual([
    { id: one, name: 'Rowan' },
    { id: two, name: 'Sorrel calm' },
  ])
})
