// Shows Markdown that a companion or a file holds. Whoever wrote it: none of its markup becomes part of the page, and
// reading it fetches nothing but pictures from known places.
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import './markdown.css'
import {
  type ComponentProps,
  type MouseEvent,
  memo,
  type RefObject,
  useContext,
  useDeferredValue,
  useMemo,
  useRef,
} from 'react'
import Markdown, { type Components } from 'react-markdown'
import { isRelativePath } from '../../../bridge/relative-path.ts'
import { selectCwd } from '../../store/composer/composer.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { WrittenText } from '../../ui/written-text.tsx'
import { SizedImage } from '../media/chat-picture.tsx'
import { useCodeColours } from './code-colours.ts'
import { copyWords } from './copied-words.ts'
import { beforeTooMany, isTooDense } from './dense-text.ts'
import { linkKind, markdownUrl } from './markdown-address.ts'
import { notePlugins, type Plugins, remarkPlugins, saidPlugins } from './markdown-dialect.ts'
import { markdownPieces } from './markdown-pieces.ts'
import { FollowRelativeLink } from './relative-links.ts'
import { linkSources, sourcesFor, sourcesOf } from './sources.ts'
import { goToPlace } from './text-places.ts'

/** Colouring a code block that is still being written costs more with each of its lines. */
const COLOURED_WHILE_OPEN = 4000

/** Each word of a longer one would get an element of its own, and the window waits for them all. */
const MOST_COLOURED = 30_000

interface MDContentProps {
  text: string
  /** False where reading must fetch nothing at all. */
  allowImages?: boolean
  /** Whether somebody says it, and it isn't a file's. */
  said?: boolean
  /** Whether it is a note, where people write lists in lines, without their signs. */
  inLines?: boolean
}

export const MDContent = memo(function MDContent({
  text,
  allowImages = true,
  said = false,
  inLines = false,
}: MDContentProps) {
  // A key that is pressed while a long text streams in has its turn before the text is parsed again.
  const settled = useDeferredValue(text)
  const { pieces, open } = useMemo(() => markdownPieces(settled), [settled])
  const formatted = useMemo(() => beforeTooMany(pieces), [pieces])
  const sources = useMemo(() => sourcesOf(settled), [settled])
  const spent = useRef(0)
  // Of a text that grows only its end is formatted again.
  spent.current = 0
  return (
    <div className="markdown" onCopy={copyWords}>
      {pieces.slice(0, formatted).map((piece, place) => (
        <Piece
          // biome-ignore lint/suspicious/noArrayIndexKey: a text grows at its end
          key={place}
          text={piece}
          sources={sourcesFor(piece, sources)}
          allowImages={allowImages}
          said={said}
          inLines={inLines}
          plainCode={piece.length > (open && place === pieces.length - 1 ? COLOURED_WHILE_OPEN : MOST_COLOURED)}
          spent={spent}
        />
      ))}
      {formatted < pieces.length && <AsWritten>{pieces.slice(formatted).join('')}</AsWritten>}
    </div>
  )
})

const AsWritten = ({ children }: { children: string }) => (
  <div className="whitespace-pre-wrap">
    <WrittenText>{children}</WrittenText>
  </div>
)

const elements: Components = {
  a: ({ node, ...props }) => <Link {...props} />,
  img: ({ src, alt }) => <ChatImage src={typeof src === 'string' ? src : ''} alt={alt} />,
  input: ({ node, ...props }) => <input {...props} aria-label={props.checked ? 'Done' : 'Not done'} />,
  pre: ({ node, ...props }) => <pre {...props} ref={scrollsByKeys} />,
  table: ({ node, ...props }) => (
    <div ref={scrollsByKeys} className="wide">
      <table {...props} />
    </div>
  ),
}
const elementsWithoutImages: Components = { ...elements, img: ({ alt }) => <ChatImage src="" alt={alt} /> }

/** A text that takes so long, as a table without end does, is shown as it is while it goes on growing. */
const TOO_SLOW_MS = 300

/** The same for all pieces of a message together. */
const ALL_TOO_SLOW_MS = 2500

/** The latest ones that can't be formatted in time: whoever opens their chat again doesn't wait again. */
const tooSlowTexts = new Set<string>()

function noteTooSlow(text: string): void {
  tooSlowTexts.add(text)
  if (tooSlowTexts.size > 20) tooSlowTexts.delete(tooSlowTexts.values().next().value!)
}

const LONG = 4000

/** A long text is tried in part first: with some, twice the length takes eight times as long. */
function canBeFormatted(text: string, plugins: Plugins): boolean {
  if (isTooDense(text) || tooSlowTexts.has(text)) return false
  for (let length = LONG; length < text.length; length *= 2) {
    const began = performance.now()
    Markdown({ children: text.slice(0, length), remarkPlugins: plugins })
    if (performance.now() - began < TOO_SLOW_MS) continue
    noteTooSlow(text)
    return false
  }
  return true
}

interface PieceProps extends Required<MDContentProps> {
  /** Of those that the text lists, the ones that this piece names. */
  sources: string
  plainCode: boolean
  /** How long the pieces of this message have taken. */
  spent: RefObject<number>
}

const Piece = memo(function Piece({ text, sources, allowImages, said, inLines, plainCode, spent }: PieceProps) {
  const colours = useCodeColours(!plainCode && /```|~~~|^ {0,3}</m.test(text))
  const tooSlow = useRef(false)
  const formatted = useMemo(() => {
    if (tooSlow.current || spent.current > ALL_TOO_SLOW_MS) return null
    const began = performance.now()
    try {
      const files = inLines ? notePlugins : remarkPlugins
      const plugins: Plugins = said ? [...saidPlugins, [linkSources, sources]] : files
      if (!canBeFormatted(text, plugins)) return null
      return Markdown({
        children: said ? text : `${sources}\n\n${text}`,
        remarkPlugins: plugins,
        rehypePlugins: colours,
        urlTransform: (url, key) => markdownUrl(url, key),
        components: allowImages ? elements : elementsWithoutImages,
      })
    } catch {
      // One text that can't be formatted mustn't take the chat with it.
      return null
    } finally {
      const took = performance.now() - began
      tooSlow.current = took > TOO_SLOW_MS
      spent.current += took
    }
  }, [text, sources, allowImages, said, inLines, colours, spent])
  return formatted ?? <AsWritten>{text}</AsWritten>
})

function ChatImage({ src, alt = '' }: { src: string; alt?: string }) {
  if (!src) return <span className="unloaded">Image not loaded{alt ? `: ${alt}` : '.'}</span>
  return <SizedImage src={src} alt={alt} title={alt || undefined} />
}

const LETTA_CHAT_LINK =
  "That's a link for Letta's own chat app, which Tallowmere doesn't open yet. Ask your agent for a normal web link or the file itself."

function Link({ href = '', children, ...props }: ComponentProps<'a'>) {
  const bridge = useBridge()
  const store = useStoreApi()
  const followRelative = useContext(FollowRelativeLink)

  async function follow() {
    const state = store.getState()
    const { activeId, setNotice } = state
    try {
      if (linkKind(href) === 'letta-computer') {
        if (activeId) await bridge.openLettaComputer(activeId)
        return
      }
      const cwd = (activeId && selectCwd(state, activeId)) || null
      const { opened, message } = await bridge.openFileLink(href, cwd, activeId)
      if (!opened && message) setNotice(message)
    } catch (failure) {
      setNotice(requestFailure(failure))
    }
  }

  function onClick(event: MouseEvent<HTMLElement>) {
    const kind = linkKind(href)
    if (kind === 'web') return
    event.preventDefault()
    if (kind === 'letta-chat') store.getState().setNotice(LETTA_CHAT_LINK)
    else if (followRelative && isRelativePath(href)) followRelative(href)
    else if (kind !== 'place') void follow()
    else if (!goToPlace(event.currentTarget, href)) store.getState().setNotice("That place isn't in this text.")
  }

  // The words of a link may name another place than the one that it leads to.
  return (
    <a {...props} href={href || undefined} title={href} target="_blank" rel="noreferrer" onClick={onClick}>
      {children}
    </a>
  )
}
