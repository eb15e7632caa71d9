/*
 * Plays one recording, with a position bar, a choice of speeds and an optional transcript. The
 * address from `useAddress` steers the rest: while it is null no audio element is rendered, and
 * once it is set the element mounts and `usePeaks` may swap the placeholder bars for measured
 * ones. Buttons, pointer and keys act on the element, whose events then report back into
 * `playing`, `time` and `duration`. A web recording starts in two steps: Play sets the address,
 * and an effect begins playback once the element is there.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { FolderIcon, PauseIcon, PlayIcon } from '../../ui/icons.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { DetailsButton } from '../details-button.tsx'
import { BARS, placeholderPeaks, realPeaks } from './audio-levels.ts'
import type { AudioSource } from './found-audio.ts'

const SPEEDS = [1, 1.5, 2]
const STEP_S = 5

/**
 * Rounds before it splits, so 59.6 becomes 60 and reads "1:00", not "0:60". A duration that is
 * unknown (NaN) or endless (Infinity) reads "0:00".
 */
function clock(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return '0:00'
  const whole = Math.round(seconds)
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

interface AudioPlayerProps {
  source: AudioSource
  label?: string
  /** What the recording says. */
  transcript?: string
}

export function AudioPlayer({ source, label = 'Voice message', transcript }: AudioPlayerProps) {
  const bridge = useBridge()
  const audio = useRef<HTMLAudioElement>(null)
  const { address, error, setError, fetchFromWeb } = useAddress(source)
  const peaks = usePeaks(source.value, address)
  const [loading, setLoading] = useState(false)
  const [playing, setPlaying] = useState(false)
  const [time, setTime] = useState(0)
  const [duration, setDuration] = useState(0)
  const [speed, setSpeed] = useState(1)
  const [reading, setReading] = useState(false)
  // Remembers a press on Play until the address has come. It is a ref because changing it needs no
  // new render.
  const wanted = useRef(false)

  const play = () =>
    audio.current?.play().catch(failure => {
      setLoading(false)
      // Paused before its sound had come: no failure.
      if (failure.name !== 'AbortError') setError(requestFailure(failure))
    })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each address comes with a new element
  useEffect(() => {
    // A new element starts at normal speed, so the chosen one is set again with each address. This
    // effect stands before the one that plays, so the speed is right from the first sound.
    if (audio.current) audio.current.playbackRate = speed
  }, [speed, address])

  // biome-ignore lint/correctness/useExhaustiveDependencies: it plays as soon as its address is there
  useEffect(() => {
    // Runs for every new address, but plays only if Play was pressed for it. The mark is cleared
    // first, so one press starts playback once.
    if (!address || !wanted.current) return
    wanted.current = false
    void play()
  }, [address])

  function onPlay() {
    setError(null)
    if (address) {
      // Asks the element itself, not `playing`, which changes only after an event.
      if (audio.current?.paused) void play()
      else audio.current?.pause()
    } else if (source.kind === 'url') {
      wanted.current = true
      // The spinner stays until the element reports `playing` or an error, or `play` is refused.
      setLoading(true)
      fetchFromWeb()
    }
  }

  function seek(seconds: number) {
    const element = audio.current
    // The duration is NaN before the metadata is read and Infinity for an endless stream; neither
    // gives a place to go to.
    if (!element || !Number.isFinite(element.duration) || element.duration === 0) return
    element.currentTime = Math.min(element.duration, Math.max(0, seconds))
    // Moves the bar now, without waiting for the next `timeupdate`, and takes the time back from
    // the element.
    setTime(element.currentTime)
  }

  function seekTo(event: PointerEvent<HTMLElement>) {
    const { left, width } = event.currentTarget.getBoundingClientRect()
    // The share of the width becomes a share of the duration: at 150 on a bar that begins at 100
    // and is 200 wide, a recording of 60 s goes to 15 s. `seek` keeps a drag past either end
    // within the recording.
    if (width > 0) seek(((event.clientX - left) / width) * (audio.current?.duration ?? 0))
  }

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowRight: STEP_S, ArrowLeft: -STEP_S }[event.key]
    if (!step || !audio.current) return
    // Only for the two arrows handled here, which would otherwise scroll the page; other keys keep
    // their effect.
    event.preventDefault()
    seek(audio.current.currentTime + step)
  }

  const finite = Number.isFinite(duration) ? duration : 0
  // From 0 to 1. A bar is coloured once its middle is passed: at 0.5, bars 0 to 23 of the 48 are.
  const played = finite > 0 ? time / finite : 0
  const times = playing || time > 0 ? `${clock(time)} / ${clock(duration)}` : clock(duration)
  return (
    <div className="w-full max-w-96 rounded-box border border-line bg-card px-3 py-2.5">
      <div className="flex items-center gap-3">
        <button
          type="button"
          aria-label={playing ? 'Pause' : 'Play'}
          onClick={onPlay}
          className="grid size-9 shrink-0 place-items-center rounded-full bg-accent text-on-accent transition-colors hover:bg-accent-hover"
        >
          {loading ? <Spinner /> : playing ? <PauseIcon fill="currentColor" /> : <PlayIcon fill="currentColor" />}
        </button>
        <div
          role="slider"
          tabIndex={0}
          aria-label="Position"
          aria-valuemin={0}
          aria-valuemax={Math.round(finite)}
          aria-valuenow={Math.round(time)}
          aria-valuetext={times}
          className="flex h-9 flex-1 cursor-pointer touch-none items-center gap-[2px] rounded-control"
          onKeyDown={onKeyDown}
          onPointerDown={event => {
            // Keeps the moves coming when the pointer leaves the bar. The capture also serves as
            // the sign of a drag: without it, `onPointerMove` does nothing.
            event.currentTarget.setPointerCapture(event.pointerId)
            seekTo(event)
          }}
          onPointerMove={event => event.currentTarget.hasPointerCapture(event.pointerId) && seekTo(event)}
        >
          {peaks.map((height, bar) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
              key={bar}
              style={{ height: `${Math.round(height * 100)}%` }}
              className={`flex-1 rounded-full ${finite > 0 && (bar + 0.5) / BARS <= played ? 'bg-accent' : 'bg-line-strong'}`}
            />
          ))}
        </div>
      </div>
      <div className="mt-1.5 flex items-center gap-3 text-quiet text-sm">
        <span>{label}</span>
        <span className="flex-1 tabular-nums">{times}</span>
        {transcript && <DetailsButton open={reading} onToggle={setReading} show="Transcript" hide="Hide transcript" />}
        <button
          type="button"
          aria-label={`Playback speed: ${speed}×`}
          onClick={() => setSpeed(SPEEDS[(SPEEDS.indexOf(speed) + 1) % SPEEDS.length]!)}
          className="rounded-control px-1.5 tabular-nums transition-colors hover:bg-hover hover:text-ink"
        >
          {speed}×
        </button>
        {source.kind === 'file' && (
          <IconButton
            small
            label="Show in folder"
            onClick={() => void bridge.revealAudioFile(source.value).catch(() => {})}
          >
            <FolderIcon />
          </IconButton>
        )}
      </div>
      {reading && <p className="mt-2 whitespace-pre-wrap break-words italic leading-normal">“{transcript}”</p>}
      <Failure className="mt-2">{error}</Failure>
      {address && (
        // biome-ignore lint/a11y/useMediaCaption: what it says is told beside it, where it is known
        <audio
          ref={audio}
          src={address}
          preload="metadata"
          onPlay={event => {
            pauseOthers(event.currentTarget)
            setPlaying(true)
          }}
          onPause={() => setPlaying(false)}
          onPlaying={() => setLoading(false)}
          onEnded={() => {
            // The element itself stays at its end, which is why `onTimeUpdate` ignores an ended
            // one: it would move the bar back there from 0.
            setPlaying(false)
            setTime(0)
          }}
          onTimeUpdate={event => !event.currentTarget.ended && setTime(event.currentTarget.currentTime)}
          onLoadedMetadata={event => setDuration(event.currentTarget.duration)}
          onError={() => {
            setLoading(false)
            setError("Couldn't play this audio.")
          }}
        />
      )}
    </div>
  )
}

/** Two voices at once are none. */
function pauseOthers(heard: HTMLAudioElement) {
  // Reaches the elements of all players in the document. Each pause fires that element's own
  // event, so its player shows Play again without being told.
  for (const audio of document.querySelectorAll('audio')) if (audio !== heard) audio.pause()
}

/** A file is read at once; the web is asked for nothing before the person wants to hear it. */
function useAddress({ kind, value }: AudioSource) {
  const bridge = useBridge()
  const [address, setAddress] = useState(kind === 'data' ? value : null)
  const [error, setError] = useState<string | null>(null)
  useEffect(() => {
    // When the source changes, the address and message of the one before must go; a web source is
    // then back at null and waits for Play.
    setAddress(kind === 'data' ? value : null)
    setError(null)
    if (kind !== 'file') return
    // Cleared on unmount or a new source, so a slow read can't put its result in place of a later
    // one.
    let current = true
    bridge.readAudioFile(value).then(
      read => current && setAddress(read),
      failure => current && setError(requestFailure(failure)),
    )
    return () => {
      current = false
    }
  }, [bridge, kind, value])
  // Only sets the address: the audio element rendered with it does the fetching.
  return { address, error, setError, fetchFromWeb: () => setAddress(value) }
}

function usePeaks(seed: string, address: string | null): number[] {
  const [peaks, setPeaks] = useState(() => placeholderPeaks(seed))
  useEffect(() => {
    // Only a recording that is whole in its address can be measured here; one at a web address
    // keeps its placeholder, as measuring would need a download.
    if (!address?.startsWith('data:')) return
    let current = true
    // A silent or unreadable recording rejects, and the bars stay as they are.
    realPeaks(address).then(
      real => current && setPeaks(real),
      () => {},
    )
    return () => {
      current = false
    }
  }, [address])
  return peaks
}
