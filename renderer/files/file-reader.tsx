/*
 * Reads one file of the working folder through the bridge and shows it as Markdown, as an HTML
 * page in a frame or as plain text. The file's extension gives the kind, and the caller holds the
 * mode, which can turn the first two back into their source. Loading, failure and content exclude
 * one another, with failure checked first.
 */
import { useEffect, useMemo, useState } from 'react'
import { MDContent } from '../chat/markdown/md-content.tsx'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { Choice } from '../ui/forms/choice.tsx'
import { scrollsByKeys } from '../ui/keyboard/scrolls-by-keys.ts'
import { Failure } from '../ui/states/failure.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { WrittenText } from '../ui/written-text.tsx'
import { staticPage } from './static-page.ts'

export type FileMode = 'rendered' | 'source'

interface FileReaderProps {
  root: string
  path: string
  mode: FileMode
  onMode: (mode: FileMode) => void
}

/**
 * Case is ignored and the end of the path decides: 'notes.MD' is markdown, 'page.HTM' is html, and
 * 'page.html.txt' is text.
 */
const kindOf = (path: string) => {
  if (/\.(?:md|markdown)$/i.test(path)) return 'markdown'
  return /\.html?$/i.test(path) ? 'html' : 'text'
}

export function FileReader({ root, path, mode, onMode }: FileReaderProps) {
  const { text, error } = useFileText(root, path)
  const kind = kindOf(path)
  return (
    <div className="flex h-full flex-col">
      <header className="flex min-h-11 items-center gap-3 border-line border-b px-4 py-1">
        <span className="min-w-0 flex-1 break-all font-mono text-quiet text-sm">{path}</span>
        {kind !== 'text' && (
          <Choice
            quietLabel
            label="Show as"
            value={mode}
            onChange={onMode}
            options={[
              { value: 'rendered', label: 'Rendered' },
              { value: 'source', label: 'Source' },
            ]}
          />
        )}
      </header>
      <div ref={scrollsByKeys} className="min-h-0 flex-1 overflow-y-auto">
        {error !== undefined ? (
          <Failure className="p-5">{error}</Failure>
        ) : text === undefined ? (
          <Loading fills />
        ) : (
          <Content path={path} text={text} kind={mode === 'rendered' ? kind : 'text'} />
        )}
      </div>
    </div>
  )
}

/**
 * In source mode the kind arrives as 'text', so Markdown and HTML take the last branch and appear
 * as written.
 */
function Content({ path, text, kind }: { path: string; text: string; kind: ReturnType<typeof kindOf> }) {
  if (kind === 'markdown')
    return (
      <div className="mx-auto max-w-column px-6 py-5 leading-relaxed">
        <MDContent text={text} />
      </div>
    )
  if (kind === 'html') return <StaticPage path={path} text={text} />
  return (
    <pre className="whitespace-pre-wrap break-words px-5 py-4 font-mono text-sm leading-relaxed [overflow-wrap:anywhere]">
      <WrittenText>{text}</WrittenText>
    </pre>
  )
}

/** In a frame without any right, not even that to be of this page. */
function StaticPage({ path, text }: { path: string; text: string }) {
  // Parsing the whole file is kept to changes of its text, so other renders hand the frame the
  // same page.
  const page = useMemo(() => staticPage(text), [text])
  return <iframe sandbox="" srcDoc={page} title={path} className="block h-full w-full bg-white" />
}

/**
 * Returns neither text nor error until the read settles, which the reader shows as loading. An
 * empty file gives '' and counts as read, so callers must compare with undefined.
 */
function useFileText(root: string, path: string) {
  const bridge = useBridge()
  const [read, setRead] = useState<{ text?: string; error?: string }>({})
  useEffect(() => {
    // Belongs to this run of the effect. After a change of path or an unmount, a slow answer finds
    // it false and can't replace the newer file.
    let wanted = true
    bridge.readWorkingFile(root, path).then(
      text => wanted && setRead({ text }),
      failure => wanted && setRead({ error: requestFailure(failure) }),
    )
    return () => {
      wanted = false
    }
  }, [bridge, root, path])
  return read
}
