/*
 * Shows a memory's history: a heatmap, a card for the last dream and a list of commits. What is
 * loaded, chosen and expanded comes from the activity object, whose methods take the clicks. The
 * panel derives the dreams and the visible commits from it, and the card and the open rows read
 * the same diff.
 */
import { useMemo } from 'react'
import type { MemoryCommit } from '../../../../bridge/requests/memory.ts'
import { isDream } from '../../../../ground/marks/dream-commit.ts'
import { counted } from '../../../ui/counted.ts'
import { arrowList } from '../../../ui/keyboard/arrow-list.ts'
import { Card } from '../../../ui/layout/card.tsx'
import { ago } from '../../../ui/relative-time.ts'
import { Dot } from '../../../ui/states/dot.tsx'
import { Failure } from '../../../ui/states/failure.tsx'
import { Loading } from '../../../ui/states/loading.tsx'
import { TextLink } from '../../../ui/text-link.tsx'
import { PanelHeading } from '../panel-parts.tsx'
import { dreamSummary, whenAndWho } from './commits.ts'
import { CommitChanges, DreamChanges } from './diff-view.tsx'
import { Heatmap } from './heatmap.tsx'
import { localDateKey } from './heatmap-grid.ts'
import { ACTIVITY_LIMIT, type Activity } from './use-activity.ts'

/**
 * Limits the rows alone; the heatmap and the counts in the heading still cover the loaded commits
 * in full.
 */
const LISTED_COMMITS = 200

/**
 * Reaching ACTIVITY_LIMIT exactly means older commits may exist, so the heading then says
 * "Latest". The loading sign needs both commits and error to be absent, so a failure doesn't leave
 * it turning.
 */
export function ActivityPanel({ activity }: { activity: Activity }) {
  const { commits, error, day, dreamsOnly } = activity
  // Keeps the order of commits. Its first entry is shown as the last dream, so the commits have to
  // come newest first.
  const dreams = useMemo(() => commits?.filter(({ message }) => isDream(message)) ?? [], [commits])
  // The two filters add up: with dreams only and a day chosen, just that day's dreams remain.
  const visible = useMemo(() => {
    const chosen = dreamsOnly ? dreams : (commits ?? [])
    // The timestamp becomes a local date before comparing, so a commit at 23:00 belongs to the
    // person's own day, even if it is already the next one in UTC.
    return day === null ? chosen : chosen.filter(({ timestamp }) => localDateKey(new Date(timestamp)) === day)
  }, [commits, dreams, dreamsOnly, day])

  return (
    <>
      <PanelHeading eyebrow="Memory activity" title="Recent changes">
        {commits
          ? `${commits.length === ACTIVITY_LIMIT ? 'Latest ' : ''}${counted(commits.length, 'recorded change')} · ${counted(dreams.length, 'dream')}`
          : 'Loading memory history…'}
      </PanelHeading>
      {commits && <Heatmap commits={commits} day={day} onDay={activity.chooseDay} />}
      {dreams[0] && <LastDream activity={activity} dream={dreams[0]} count={dreams.length} />}
      <Failure>{error}</Failure>
      {!commits && !error && <Loading />}
      {day !== null && <TextLink onClick={activity.showAllDays}>Showing {day} · show all</TextLink>}
      {commits && visible.length === 0 && <p className="text-quiet">No memory changes yet.</p>}
      <ul ref={arrowList} className="-mx-2 empty:hidden">
        {visible.slice(0, LISTED_COMMITS).map(commit => (
          <CommitRow key={commit.sha} activity={activity} commit={commit} />
        ))}
      </ul>
    </>
  )
}

/**
 * The count covers the loaded dreams, not those of the chosen day, and the card stays whatever day
 * is chosen.
 */
function LastDream({ activity, dream, count }: { activity: Activity; dream: MemoryCommit; count: number }) {
  const { dreamsOnly, diff, diffError } = activity
  // True asks for the card and false, in CommitRow, for the list. The same dream can stand in
  // both, so the flag must match between isOpen and toggleCommit, or a click would act on the
  // other place.
  const expanded = activity.isOpen(dream.sha, true)
  return (
    <Card>
      <div className="flex flex-wrap items-baseline justify-between gap-x-2">
        <h4 className="font-medium">☾ Last dream · {ago(dream.timestamp)}</h4>
        <TextLink aria-pressed={dreamsOnly} onClick={activity.toggleDreams}>
          {dreamsOnly ? 'Show all changes' : `Dreams only (${count})`}
        </TextLink>
      </div>
      <p className="wrap-anywhere line-clamp-3 text-quiet">{dreamSummary(dream)}</p>
      <TextLink aria-expanded={expanded} onClick={() => activity.toggleCommit(dream.sha, true)}>
        {expanded ? 'Hide what it changed' : 'Show what it changed'}
      </TextLink>
      <DreamChanges expanded={expanded} diff={diff} error={diffError} />
    </Card>
  )
}

function CommitRow({ activity, commit }: { activity: Activity; commit: MemoryCommit }) {
  const open = activity.isOpen(commit.sha, false)
  // Decides the icon and the wording, and tells CommitChanges which kind of commit it shows.
  const dream = isDream(commit.message)
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        className="flex w-full gap-2 rounded-control px-2 py-1.5 text-left -outline-offset-2 hover:bg-hover"
        onClick={() => activity.toggleCommit(commit.sha, false)}
      >
        <span className="grid h-lh w-3 shrink-0 place-items-center">
          {dream ? (
            <span role="img" aria-label="Dream" className="text-accent leading-none">
              ☾
            </span>
          ) : (
            <Dot tone={open ? 'accent' : 'neutral'} />
          )}
        </span>{' '}
        <span className="min-w-0">
          <span className={`wrap-anywhere ${open ? 'block font-medium' : 'line-clamp-2'}`}>
            {dream ? `Dream: ${dreamSummary(commit)}` : commit.message || '(no message)'}
          </span>{' '}
          <span className="block text-hint text-xs">{whenAndWho(commit)}</span>
        </span>
      </button>
      {open && (
        <div className="px-2 pt-1 pb-3">
          <CommitChanges dream={dream} diff={activity.diff} error={activity.diffError} />
        </div>
      )}
    </li>
  )
}
