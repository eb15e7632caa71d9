/*
 * Drives the player through its buttons and through media events, and reads the outcome from the
 * audio element and the alert. A fixture store and bridge stand behind it, and a test hands in its
 * own replies where a file has to be read. `play` and `pause` are replaced on the prototype of
 * media elements, so the tests judge which calls are made and on which element, not sound.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { Replies } from '../../store/fixture/bridge.ts'
import { settled, startedStore } from '../../store/fixture/store.ts'
import { StoreProvider } from '../../store/use-app-store.tsx'
import { AudioPlayer } from './audio-player.tsx'
import type { AudioSource } from './found-audio.ts'

async function show(source: AudioSource, replies: Replies = {}) {
  const { bridge, store } = await startedStore(replies)
  render(
    <StoreProvider bridge={bridge} store={store}>
      <AudioPlayer source={source} />
    </StoreProvider>,
  )
  await act(settled)
  return { audio: () => document.querySelector('audio') }
}

const press = (name: string) =>
  act(async () => {
    fireEvent.click(screen.getByRole('button', { name }))
    await settled()
  })

test('sound from the web is asked for only when the person wants to hear it', async () => {
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValue(new Error('No sound device.'))
  const { audio } = await show({ kind: 'url', value: 'https://example.org/a.mp3' })
  // Pressed while there is no audio element: the speed waits in state and must reach the element
  // that Play brings, hence 1.5 below.
  await press('Playback speed: 1×')
  expect(audio()).toBeNull()
  await press('Play')
  expect([audio()!.src, audio()!.playbackRate, play.mock.calls.length]).toEqual(['https://example.org/a.mp3', 1.5, 1])
  expect(screen.getByRole('alert').textContent).toBe('No sound device.')
  play.mockRejectedValue(new DOMException('Interrupted by a call to pause().', 'AbortError'))
  await press('Play')
  expect(screen.queryByRole('alert')).toBeNull()
  fireEvent.error(audio()!)
  expect(screen.getByRole('alert').textContent).toBe("Couldn't play this audio.")
})

test('a file that is gone says so until play is pressed, and plays nothing', async () => {
  const gone = () =>
    Promise.reject(new Error("Error invoking remote method 'app:readAudioFile': Error: That audio file is gone."))
  const { audio } = await show({ kind: 'file', value: '/a.mp3' }, { readAudioFile: gone })
  expect(screen.getByRole('alert').textContent).toBe('That audio file is gone.')
  await press('Play')
  // Without an address, Play only clears the message.
  expect([audio(), screen.queryByRole('alert')]).toEqual([null, null])
})

test('whoever plays another recording no longer hears the one before', async () => {
  const pause = vi.spyOn(HTMLMediaElement.prototype, 'pause').mockReturnValue()
  // Both players stand in one document, and a data address gives each its element without a press
  // on Play.
  for (const value of ['data:audio/mp3;base64,QQ==', 'data:audio/mp3;base64,Qg==']) await show({ kind: 'data', value })
  const [first, second] = document.querySelectorAll('audio')
  fireEvent.play(second!)
  // `contexts` holds the `this` of each call, so this also proves that the second was not paused.
  expect(pause.mock.contexts).toEqual([first])
})
