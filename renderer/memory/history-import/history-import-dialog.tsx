// Brings a person's conversations with ChatGPT or Claude into a companion's memory.

import { useLayoutEffect, useRef } from 'react'
import type { HistoryImportPreview, HistoryImportResult } from '../../../bridge/requests/history-import.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { countedLarge, oneOr } from '../../ui/counted.ts'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Field } from '../../ui/forms/field.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { Box, ExportPreview } from './export-preview.tsx'
import { type HistoryImport, useHistoryImport } from './use-history-import.ts'

interface HistoryImportDialogProps {
  agentId: string
  agentName: string
  open: boolean
  onOpenChange(open: boolean): void
}

/**
 * What the dialog's steps share. Each step takes the part it needs, and `preview` is separate from
 * `state` because there it may be null.
 */
interface FaceProps {
  agentName: string
  preview: HistoryImportPreview
  state: HistoryImport
}

/**
 * One hook holds all the state, and what it holds picks the step: a result shows the end, a
 * preview without a result shows the summary, and neither shows the start, or a running import
 * that has no preview here. The parent keeps this mounted while `open` is false, so what the hook
 * remembers outlives a closing.
 */
export function HistoryImportDialog({ agentId, agentName, open, onOpenChange }: HistoryImportDialogProps) {
  const state = useHistoryImport(agentId, open)
  const { preview, result, error, counts } = state
  const busy = state.busy !== null
  // Kept apart from `busy`, which is also true while a file is being chosen. The start has to stay
  // up then, as its button says that the export is being read.
  const isRunning = state.busy === 'import'
  /** What waits for the person's word. */
  const offered = result ? null : preview
  // Focusable from code only, through `tabIndex={-1}`, so it adds no stop for the Tab key.
  const body = useRef<HTMLDivElement>(null)
  // The button that had the keyboard has gone. Left alone, it would go to the last field and scroll past the summary.
  useLayoutEffect(() => {
    // Runs when a preview arrives. A failed import leaves the same preview object in place, so the
    // focus isn't moved a second time.
    if (offered) body.current?.focus({ preventScroll: true })
  }, [offered])

  // Cancel, Close and the dialog's own dismissal all come through here. Starting over as well
  // makes the next opening begin with choosing a file instead of an old preview or result.
  function close() {
    onOpenChange(false)
    state.startOver()
  }

  // Import is also off when the count falls to zero, for instance when every chat is archived and
  // the box is unticked. Once there is a result, only the closing button remains.
  const actions = (
    <>
      {offered && (
        <Button look="plain" className="mr-auto -ml-3.5" disabled={busy} onClick={state.startOver}>
          Choose another file
        </Button>
      )}
      <Button disabled={busy} onClick={close}>
        {result ? 'Close' : 'Cancel'}
      </Button>
      {offered && (
        <Button
          look="first"
          busy={busy}
          disabled={!offered.supported || counts.conversations === 0}
          onClick={() => void state.run(offered.token)}
        >
          {busy ? progressText(state) : `Import ${countedLarge(counts.conversations, 'conversation')}`}
        </Button>
      )}
    </>
  )
  // The three conditions exclude each other, so one step shows at a time, while an error can stand
  // below the start or the preview. The preview is still held when the result arrives, which is
  // how the last step learns the destination.
  return (
    <Dialog
      {...{ open, busy, actions }}
      onClose={close}
      title="Import past conversations"
      description={`Bring your ChatGPT or Claude history into ${agentName}'s memory, so they can look things up. It goes into a history folder they search when needed; it doesn't change who they are.`}
    >
      <div ref={body} tabIndex={-1} className="flex flex-col gap-4 outline-none">
        {!preview && !result && (isRunning ? <Running {...{ agentName, state }} /> : <Start state={state} />)}
        {offered && <Preview {...{ agentName, state }} preview={offered} />}
        {result && <Done agentName={agentName} result={result} destination={preview?.destination} />}
        {error && (
          // The preview is long, and the failure stands below it.
          <div ref={bringIntoView} className="scroll-mb-5">
            <InlineNotice kind="failure" className="wrap-anywhere">
              {error}
            </InlineNotice>
          </div>
        )}
      </div>
    </Dialog>
  )
}

/**
 * Defined outside the components so that the ref stays the same function. React then calls it when
 * the element appears, and with null when it goes. A function made during rendering would scroll
 * again on each render, such as with every letter typed into the name.
 */
const bringIntoView = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' })

function progressText({ progress }: HistoryImport): string {
  // Covers both no progress yet and a total of zero. In either case no numbers are shown.
  const { done = 0, total = 0 } = progress ?? {}
  if (total <= 0) return 'Importing…'
  // `done` is capped, so a report of 2000 out of 1303 reads "Uploading 1,303 of 1,303…".
  return `Uploading ${Math.min(done, total).toLocaleString()} of ${total.toLocaleString()}…`
}

/** An import that goes on since the dialog was last open. */
const Running = ({ agentName, state }: Omit<FaceProps, 'preview'>) => (
  <p role="status" className="flex items-center gap-2 leading-normal">
    <Spinner size={14} />
    {`An import into ${agentName}'s memory is under way. ${progressText(state)}`}
  </p>
)

/**
 * Shown in two places: instead of the start when the app is connected to a remote backend, and
 * below a preview whose `supported` is false.
 */
const NotFromHere = () => (
  <InlineNotice kind="warning">
    This agent can't take an import from here: it works for agents on This computer, and on Ruror Oviva when you're
    signed in.
  </InlineNotice>
)

/**
 * The first step. The promise of `choose` is dropped on purpose, because its outcome comes back
 * through the hook as a preview or an error.
 */
function Start({ state: { busy, choose } }: { state: HistoryImport }) {
  // Without a connection this is false, and the instructions and the button are shown.
  const isOnServer = useAppStore(({ connection }) => connection?.backend === 'remote')
  if (isOnServer) return <NotFromHere />
  return (
    <>
      <Box title="Getting your export">
        <p>
          <strong className="font-semibold">ChatGPT:</strong>
          {" Settings → Data controls → Export data. You'll get an email with a .zip."}
        </p>
        <p>
          <strong className="font-semibold">Claude:</strong>
          {" Settings → Privacy → Export data. You'll get an email with a .zip."}
        </p>
        <p className="text-quiet text-sm">
          Choose the .zip as it is (or the conversations.json inside it). It stays on this computer.
        </p>
      </Box>
      <Button look="first" className="self-start" data-autofocus busy={busy !== null} onClick={() => void choose()}>
        {busy ? 'Reading the export…' : 'Choose export file'}
      </Button>
    </>
  )
}

/**
 * The name and the archive choice are read when Import is pressed, so both are locked while it
 * runs; otherwise the screen could differ from what was sent. Ticking the box changes
 * `state.counts`, and with it the headline above and the label of the import button. The notice
 * about an unsupported agent scrolls itself into view, as it stands at the end of a long preview.
 */
const Preview = ({ agentName, preview, state }: FaceProps) => (
  <>
    <ExportPreview preview={preview} counts={state.counts} />
    <Field
      label="Your name in these chats"
      placeholder="User"
      hint={`Shown beside your messages, so ${agentName} knows they were yours.`}
      maxLength={100}
      disabled={state.busy !== null}
      value={state.personName}
      onChange={event => state.setPersonName(event.target.value)}
    />
    {preview.archived > 0 && (
      <div>
        <Checkbox
          label={`Include archived chats (${preview.archived.toLocaleString()})`}
          disabled={state.busy !== null}
          checked={state.includeArchived}
          onChange={state.setIncludeArchived}
        />
        <p className="mt-1 pl-6 text-quiet text-sm">
          Chats you archived in {preview.sourceLabel}. Untick to leave them out of {agentName}'s history.
        </p>
      </div>
    )}
    {preview.destination === 'cloud' && (
      <InlineNotice>
        {agentName} lives on Ruror Oviva, so this goes into a read-only history folder on your Letta account, attached
        to {agentName}. Their own memory isn't changed. A big history takes a few minutes to upload.
      </InlineNotice>
    )}
    {!preview.supported && (
      <div ref={bringIntoView} className="scroll-mb-5">
        <NotFromHere />
      </div>
    )}
  </>
)

interface DoneProps {
  agentName: string
  result: HistoryImportResult
  /** Unknown when an earlier page began the import: then it's where the companion is. */
  destination: HistoryImportPreview['destination'] | undefined
}

function Done({ agentName, result, destination }: DoneProps) {
  const onCloud = useAppStore(({ connection }) => connection?.backend === 'cloud')
  // A known destination wins over the connection. Without one the backend decides: undefined with
  // a cloud backend gives the history folder, and with any other the local path.
  const place = (destination ? destination === 'cloud' : onCloud)
    ? 'history folder on Ruror Oviva'
    : 'memory under history/'
  // Zero files written is still a success: the same export was imported before.
  const news = result.written === 0 ? ' (nothing new: they were all there already)' : ''
  return (
    <InlineNotice kind="done">
      {`Done: ${countedLarge(result.conversations, 'conversation')} ${oneOr(result.conversations, 'is', 'are')} in ${agentName}'s ${place}${news}. ${agentName} will find ${oneOr(result.conversations, "it when it's", "them when they're")} relevant.`}
    </InlineNotice>
  )
}
