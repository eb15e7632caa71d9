import { type ReactNode, useEffect, useState } from 'react'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'

/** Every picture of a transcript keeps this height from the start, so that none moves the text when it arrives. */
const HEIGHT = 'h-64'
const BOX = `grid ${HEIGHT} aspect-square max-w-full place-items-center rounded-box border border-line bg-panel p-4 text-center text-quiet text-sm`

interface PictureProps {
  src: string
  alt: string
  title?: string
  /** Fetched only when it comes near what is on screen. */
  lazy?: boolean
}

export const Picture = ({ src, alt, title = alt, lazy }: PictureProps) => (
  <img
    src={src}
    alt={alt}
    title={title}
    loading={lazy ? 'lazy' : undefined}
    draggable={false}
    className={`${HEIGHT} min-w-16 max-w-full rounded-box object-contain`}
  />
)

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
