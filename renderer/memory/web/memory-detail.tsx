/*
 * Shows one memory file in the side panel: its heading and last change, its text as Markdown, the
 * files connected to it and a button that opens it elsewhere. The text passes through WholeText,
 * loses its own first heading, gets its note links and is then rendered by Body. Links in the text
 * and the connected files both lead to onSelect, so the caller decides which file is shown next.
 * The connections come from the graph's edges and are looked up in filesByPath.
 */
import { useMemo } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { MDContent } from '../../chat/markdown/md-content.tsx'
import { FollowRelativeLink } from '../../chat/markdown/relative-links.ts'
import { Button } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/layout/prose.tsx'
import { dateAndTime } from '../../ui/relative-time.ts'
import { useNoteLinks } from '../files/note-links.ts'
import { FileButton } from '../graph/file-pages.tsx'
import { contextOf, isSkill, memoryTitle } from '../graph/memory-names.ts'
import { kindOf, type MemoryWebGraph } from '../graph/memory-web-graph.ts'
import { WholeText } from '../history-import/whole-text.tsx'
import { whenAndWho } from './activity/commits.ts'
import { PanelHeading } from './panel-parts.tsx'
import { useLastChange } from './use-last-change.ts'

interface MemoryDetailProps {
  agentId: string
  file: MemoryFile
  /**
   * Keyed by each file's path, which is also what the ends of the graph's edges are matched
   * against.
   */
  filesByPath: ReadonlyMap<string, MemoryFile>
  graph: MemoryWebGraph
  syncPaused: boolean
  onSelect(path: string): void
  /**
   * Leaves this panel for the file's own view, whereas onSelect only changes the selected memory.
   */
  onOpenFile(path: string): void
}

const MemorySkillBadge = ({ file }: { file: MemoryFile }) =>
  isSkill({ id: file.path, kind: kindOf(file) }) && <Eyebrow>Skill</Eyebrow>

/** Its heading stands above it already. */
const withoutHeading = (content: string) => content.replace(/^#[^\S\n][^\n]*(?:\n[^\S\n]*(?=\n))*\n?/, '')

/**
 * A text of nothing but blanks counts as empty. That also covers a note which held only its
 * heading, as the heading is already gone by then.
 */
const Body = ({ text }: { text: string }) =>
  text.trim() ? <MDContent inLines text={text} allowImages={false} /> : <p className="text-hint">(empty)</p>

export function MemoryDetail({
  agentId,
  file,
  filesByPath,
  graph,
  syncPaused,
  onSelect,
  onOpenFile,
}: MemoryDetailProps) {
  const { path, description, system } = file
  // A link counts as a note only if its target is among the known files. The function withLinks
  // prepares the text, and follow is handed down to the rendered links through the context
  // provider.
  const { follow, withLinks } = useNoteLinks(other => filesByPath.has(other), path, onSelect)
  // Nothing may be known yet, so every use below allows for a missing change.
  const lastChange = useLastChange(agentId, file, syncPaused)
  // An edge counts in both directions: one from ideas.md to people/ann.md lists Ann under Ideas
  // and Ideas under Ann. An end without a file in the map yields an empty array, which flatMap
  // drops, so the number beside the heading counts only files that can be listed.
  const connected = useMemo(
    () =>
      graph.edges
        .filter(({ source, target }) => source === path || target === path)
        .flatMap(({ source, target }) => filesByPath.get(source === path ? target : source) ?? []),
    [graph, filesByPath, path],
  )

  return (
    <>
      <PanelHeading eyebrow={contextOf(system)} title={memoryTitle(file)}>
        <MemorySkillBadge file={file} />
        {description && <p>{description}</p>}
        <p className="font-mono text-hint text-xs">{path}</p>
        {/* Its line is kept free, so that the text below doesn't jump. */}
        <p
          className="min-h-lh text-hint text-xs"
          title={lastChange?.timestamp ? dateAndTime(lastChange.timestamp) : undefined}
        >
          {lastChange && `Last change · ${whenAndWho(lastChange)}`}
        </p>
      </PanelHeading>
      <div className="border-line border-y py-4">
        <FollowRelativeLink value={follow}>
          <WholeText file={file}>{whole => <Body text={withLinks(withoutHeading(whole))} />}</WholeText>
        </FollowRelativeLink>
      </div>
      <section>
        {/* No deeper: the note's own headings stand above it. */}
        <h3 className="mb-1 font-semibold">
          Connected memories <span className="ml-1 font-normal text-hint">{connected.length}</span>
        </h3>
        {connected.length === 0 && <p className="text-quiet">No links to other memories yet.</p>}
        <div className="-mx-2">
          {connected.map(other => (
            <FileButton
              key={other.path}
              name={memoryTitle(other)}
              path={other.path}
              onClick={() => onSelect(other.path)}
            />
          ))}
        </div>
      </section>
      <div className="sticky -bottom-4 -mx-4 mt-auto -mb-4 border-line border-t bg-page px-4 py-3">
        <Button className="w-full" onClick={() => onOpenFile(path)}>
          {syncPaused ? 'Open in Files' : 'Open in editor'}
        </Button>
      </div>
    </>
  )
}
