// What an export would bring across, and what it wouldn't.

import type { ReactNode } from 'react'
import type { HistoryImportPreview } from '../../../bridge/requests/history-import.ts'
import { countedLarge, oneOr } from '../../ui/counted.ts'
import { Card } from '../../ui/layout/card.tsx'

/**
 * A titled card, also used by the dialog's first step. The title may break anywhere because it can
 * hold a file name, which may be long and without spaces.
 */
export const Box = ({ title, children }: { title: string; children: ReactNode }) => (
  <Card as="section" className="leading-normal">
    <h3 className="wrap-anywhere font-semibold">{title}</h3>
    {children}
  </Card>
)

interface ExportPreviewProps {
  /**
   * Its own totals include the archived chats, so the headline has to take its numbers from
   * `counts` instead.
   */
  preview: HistoryImportPreview
  /** Without the archived chats, when the person leaves them out. */
  counts: { conversations: number; messages: number }
}

/**
 * Only the headline follows the choice about archived chats. The dates, the number already
 * imported, the omissions and the sample come straight from the preview and stay the same when
 * that choice changes.
 */
export function ExportPreview({ preview, counts }: ExportPreviewProps) {
  // The kinds of `omitted` are told in different places: three are joined into one sentence,
  // images get their own because a note stays in the text, and other branches open the second box.
  const { firstDate, lastDate, alreadyImported, omitted, sample } = preview
  // The keys are the singular words that get counted, and their order here is the order on screen.
  // Zero counts vanish: 3, 0 and 1 become "3 system or tool messages, 1 empty message", and three
  // zeros leave an empty list, which hides the whole sentence.
  const leftOut = Object.entries({
    'system or tool message': omitted.systemOrTool,
    'hidden message': omitted.hidden,
    'empty message': omitted.empty,
  }).flatMap(([word, count]) => (count > 0 ? [countedLarge(count, word)] : []))
  // The date range needs both ends, otherwise the sentence stops after the counts. The small notes
  // below it sit in a box hidden by `empty:hidden`. That works because a false condition renders
  // no node at all, so a wrapper or a stray space placed inside would bring back an empty gap.
  return (
    <>
      <Box title={`${preview.sourceLabel} export · ${preview.fileName}`}>
        <p>
          {countedLarge(counts.conversations, 'conversation')}, {countedLarge(counts.messages, 'message')}
          {firstDate && lastDate && (
            <>
              , <span className="whitespace-nowrap">{`from ${firstDate} to ${lastDate}`}</span>
            </>
          )}
          .
        </p>
        <div className="flex flex-col gap-1 text-quiet text-sm empty:hidden">
          {alreadyImported > 0 && (
            <p>
              {countedLarge(alreadyImported, 'conversation')} {oneOr(alreadyImported, 'is', 'are')} already in memory;
              importing again won't duplicate {oneOr(alreadyImported, 'it', 'them')}.
            </p>
          )}
          {leftOut.length > 0 && <p>Left out, as they weren't part of what you saw: {leftOut.join(', ')}.</p>}
          {omitted.images > 0 && (
            <p>{countedLarge(omitted.images, 'image')} noted as [image] (pictures aren't copied).</p>
          )}
        </div>
      </Box>

      <Box title="What this import doesn't carry across">
        <p className="text-quiet text-sm">
          {omitted.otherBranches > 0 && (
            <>
              <strong className="font-semibold text-ink">{countedLarge(omitted.otherBranches, 'message')}</strong>
              {" sit on versions you edited or regenerated away and aren't brought across. "}
            </>
          )}
          {preview.branchNote}
        </p>
        <p className="text-quiet text-sm">{preview.attributionNote}</p>
      </Box>

      {sample.length > 0 && (
        <section>
          <h3 className="mb-1.5 font-medium">Newest conversations</h3>
          <ul className="grid grid-cols-[auto_minmax(0,1fr)_auto] gap-x-3 gap-y-1 text-sm">
            {sample.map(({ title, date, messages }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and titles repeat
              <li key={index} className="col-span-3 grid grid-cols-subgrid">
                <span className="text-hint tabular-nums">{date ?? 'undated'}</span>
                <span className="truncate">{title}</span>
                <span className="text-right text-hint tabular-nums">{countedLarge(messages, 'message')}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  )
}
