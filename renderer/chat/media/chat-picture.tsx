import { type ComponentProps, type ReactNode, type SyntheticEvent, useEffect, useReducer, useState } from 'react'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'

const BOX = `grid h-64 aspect-square max-w-full place-items-center rounded-box border border-line bg-panel p-4 text-center text-quiet text-sm`

interface PictureProps {
  src: string
  alt: string
  title?: string
  /** Fetched only when it comes near what is on screen. */
  lazy?: boolean
}

export const Picture = (props: PictureProps) => (
  <SizedImage {...props} title={props.title ?? props.alt} draggable={false} className="rounded-box" />
)

/** The sizes of the pictures seen last: one that is drawn again has its place from the start. */
const sizes = new Map<string, { width: number; height: number }>()
const MOST_SIZES = 500

/** A picture in its own size, and no wider than the text. Until that is known, the place of a middling one is free for it. */
export function SizedImage({
  src,
  lazy,
  className = '',
  ...image
}: ComponentProps<'img'> & { src: string; lazy?: boolean }) {
  // A whole picture may stand in its address.
  const name = src.length > 200 ? `${src.length}:${src.slice(-200)}` : src
  const [, redraw] = useReducer((times: number) => times + 1, 0)
  const [failed, setFailed] = useState(false)
  const size = sizes.get(name)

  function onLoad({ currentTarget: { naturalWidth: width, naturalHeight: height } }: SyntheticEvent<HTMLImageElement>) {
    sizes.delete(name)
    sizes.set(name, { width, height })
    if (sizes.size > MOST_SIZES) sizes.delete(sizes.keys().next().value!)
    if (size?.width !== width || size.height !== height) redraw()
  }

  return (
    // biome-ignore lint/a11y/useAltText: whoever shows it names it
    <img
      {...image}
      {...size}
      src={src}
      loading={lazy ? 'lazy' : undefined}
      onLoad={onLoad}
      onError={() => setFailed(true)}
      className={`max-w-full ${size || failed ? 'h-auto' : 'h-64 opacity-0'} ${className}`}
    />
  )
}

export const PicturePlaceholder = ({ children }: { children?: ReactNode }) => (
  <div className={`${BOX} ${children ? '' : 'animate-pulse'}`}>{children}</div>
)

/** A picture of this computer; `path` is null where there is none to read. */
export function useImageFile(path: string | null) {
  const bridge = useBridge()
  const [read, setRead] = useState<{ path: string; src?: string; failure?: string } | null>(null)
  useEffect(() => {
    if (path === null) return
    let current = true
    bridge.readImageFile(path).then(
      src => current && setRead({ path, src }),
      failure => current && setRead({ path, failure: requestFailure(failure) }),
    )
    return () => {
      current = false
    }
  }, [bridge, path])
  return read?.path === path ? read : null
}

export function SavedImage({ path, alt }: { path: string; alt: string }) {
  const read = useImageFile(path)
  if (read?.src) return <Picture src={read.src} alt={alt} />
  return <PicturePlaceholder>{read?.failure ?? 'Loading image…'}</PicturePlaceholder>
}
