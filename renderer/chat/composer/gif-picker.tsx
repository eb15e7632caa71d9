/*
 * Searches for GIFs while the person types and hands the chosen one to the caller. The query is
 * the only input to the loading hook, which delays each search, drops answers that have been
 * overtaken and reports failures as text. The picker is open for as long as it is rendered: it
 * asks to be closed through onClose, and a pick doesn't close it by itself.
 */
import { type RefObject, useEffect, useState } from 'react'
import { buildValues } from '../../../bridge/build-values.ts'
import type { GifItem } from '../../../bridge/requests/media.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { SearchIcon } from '../../ui/icons.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { EmptyPane } from '../../ui/states/empty-state.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { composerField } from './composer-focus.ts'

const SEARCH_PAUSE_MS = 350

interface GifPickerProps {
  /** What it stands above. */
  anchor: RefObject<Element | null>
  /**
   * Gets the whole item; whether the picker goes away afterwards is up to the caller.
   */
  onPick: (gif: GifItem) => void
  onClose: () => void
}

export function GifPicker({ anchor, onPick, onClose }: GifPickerProps) {
  const [query, setQuery] = useState('')
  // Both may be set at once, since a failed search leaves the earlier results in place. The
  // loading sign therefore shows only until the first answer or failure, and later searches keep
  // the old pictures until new ones come.
  const { gifs, error } = useGifs(query)
  // Without an address the link gets no href at all; an empty one would lead to the current page.
  const site = buildValues.gifSiteUrl || undefined
  return (
    <Popover
      open
      onOpenChange={open => !open && onClose()}
      anchor={anchor}
      finalFocus={composerField}
      label="Send a GIF"
      side="top"
      className="flex w-[360px] flex-col gap-2"
    >
      <div className="flex items-center gap-2 rounded-control border border-line-strong px-2.5 text-quiet focus-within:border-accent">
        <SearchIcon />
        <input
          type="search"
          aria-label="Search GIFs"
          placeholder="Search KLIPY"
          maxLength={100}
          value={query}
          onChange={event => setQuery(event.target.value)}
          className="h-[34px] min-w-0 flex-1 bg-transparent text-ink outline-none placeholder:text-hint"
        />
      </div>
      <div className="h-72 overflow-y-auto">
        <Failure className="p-2">{error}</Failure>
        {!gifs && !error && <Loading fills />}
        {gifs?.length === 0 && <EmptyPane>No GIFs for that. Try other words.</EmptyPane>}
        <div className="columns-3 gap-1.5">
          {gifs?.map(gif => (
            <button
              key={`${gif.id} ${gif.url}`}
              type="button"
              title={gif.title}
              aria-label={`Send GIF: ${gif.title}`}
              onClick={() => onPick(gif)}
              className="mb-1.5 block w-full overflow-hidden rounded-control bg-well hover:opacity-80"
            >
              <img
                src={gif.preview}
                alt=""
                loading="lazy"
                className="w-full object-cover"
                style={gif.width > 0 && gif.height > 0 ? { aspectRatio: `${gif.width} / ${gif.height}` } : undefined}
              />
            </button>
          ))}
        </div>
      </div>
      <a href={site} target="_blank" rel="noreferrer" className="self-end text-quiet text-xs hover:text-ink">
        Powered by KLIPY
      </a>
    </Popover>
  )
}

/** What fits the words, once the person pauses; without words what is popular now. */
function useGifs(query: string) {
  // Each change of the query runs the effect anew, after the cleanup of the one before. The
  // cleanup has two halves: clearing the timer stops a search that hasn't begun, and the flag
  // silences one that is already under way.
  const bridge = useBridge()
  const [gifs, setGifs] = useState<GifItem[]>()
  const [error, setError] = useState<string>()
  useEffect(() => {
    // Belongs to one run of the effect, so an older search can never see the flag of a newer one.
    let wanted = true
    const load = async () => {
      // Cleared when the search starts and not at the key press, so a failure stays readable
      // during the pause.
      setError(undefined)
      try {
        const found = await bridge.listGifs(query)
        // Checked after the wait, because the query may have changed in the meantime. A slow "cat"
        // that answers after "dog" would otherwise replace the newer results.
        if (wanted) setGifs(found)
      } catch (failure) {
        if (wanted) setError(requestFailure(failure))
      }
    }
    // The empty query skips the pause, both at the opening and when the field is cleared. For
    // typed words each key starts the 350 ms again.
    const timer = setTimeout(load, query === '' ? 0 : SEARCH_PAUSE_MS)
    return () => {
      wanted = false
      clearTimeout(timer)
    }
  }, [bridge, query])
  return { gifs, error }
}
