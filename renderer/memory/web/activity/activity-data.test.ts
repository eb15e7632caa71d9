/*
 * Checks the two calculations behind the activity view against awkward real input. The heatmap
 * gets times around its edges and a day on which the clocks change. The diff parser reads what git
 * itself prints for a temporary repository, so quoting, renames and mode changes come in git's own
 * form.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../platform/temporary-folder.fixture.ts'
import { buildHeatmap } from './heatmap-grid.ts'
import { parseUnifiedDiff } from './unified-diff.ts'

test('the heatmap counts local days from Monday on, also over a change of the clocks', () => {
  // In this zone the clocks go forward at midnight as 7 September 2025 begins, so that day has no
  // 00:00 and lasts 23 hours.
  vi.stubEnv('TZ', 'America/Santiago')
  const at = (month: number, day: number, hour = 12) => new Date(2025, month - 1, day, hour).getTime()
  // The first three times lie outside the range: two before its start and one on the day after its
  // end. That leaves 1 + 100 = 101.
  const times = [0, at(1, 1), at(11, 20), at(9, 7, 23), ...Array(100).fill(at(11, 19, 0))]
  const { weeks, months, total, max } = buildHeatmap(times, new Date(at(11, 19)))
  const days = weeks.flat()
  // 26 weeks of 7 days make 182. A day skipped or doubled at the clock change would alter the
  // number of distinct dates.
  expect([days[0]!.date, new Set(days.map(({ date }) => date)).size, total, max]).toEqual(['2025-05-26', 182, 101, 100])
  expect(days.filter(({ count }) => count > 0).map(({ date, level }) => [date, level])).toEqual([
    ['2025-09-07', 1],
    ['2025-11-19', 4],
  ])
  // 19 November is a Wednesday, so Thursday to Sunday fill up the last week.
  expect(days.filter(({ inRange }) => !inRange)).toHaveLength(4)
  // A label stands at the first week whose Monday is in that month: week 18 starts on 29
  // September, so Oct waits for week 19.
  expect(months.map(({ week, label }) => label + week).join()).toBe('May0,Jun1,Jul6,Aug10,Sep14,Oct19,Nov23')
})

test("a diff that git has printed gives each file's real path and all its lines", () => {
  const folder = temporaryFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
  function put(path: string, text: string) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  git('init', '-q')
  // The folder name contains " b/", which also separates the two paths in git's header line.
  for (const path of ['plan b/gone.md', 'plan b/old.md', 'run.sh', 'süß.md']) put(path, `All of ${path}\n`)
  // Removing "-- signed" prints "--- signed", and adding "++ b/other.md" prints "+++ b/other.md".
  // Both look like file headers but are content.
  put('my notes.md', 'Stays\n-- signed\n')
  git('add', '-A')
  // A tree can be compared with the index without making a commit, so no author needs to be
  // configured.
  const before = git('write-tree').trim()
  for (const path of ['plan b/gone.md', 'süß.md']) rmSync(join(folder, path))
  renameSync(join(folder, 'plan b/old.md'), join(folder, 'plan b/new.md'))
  chmodSync(join(folder, 'run.sh'), 0o755)
  // Without a final line break git prints an extra note, which must not turn up among the lines.
  put('my notes.md', 'Stays\n++ b/other.md')
  put('日本 "x".md', 'Tea\n')
  git('add', '-A')

  // With true, git escapes non-ASCII letters in paths; with false it leaves them, but still quotes
  // the path that contains quotation marks.
  for (const quoting of ['true', 'false']) {
    const files = parseUnifiedDiff(git('-c', `core.quotePath=${quoting}`, 'diff', '--cached', '-M', before))
    expect(Object.fromEntries(files.map(({ path, added, removed }) => [path, [added, removed]]))).toEqual({
      'my notes.md': [1, 1],
      'plan b/gone.md': [0, 1],
      'plan b/new.md': [0, 0],
      'run.sh': [0, 0],
      'süß.md': [0, 1],
      '日本 "x".md': [1, 0],
    })
    expect(files[0]!.lines.map(({ kind, text }) => `${kind} ${text}`)).toEqual([
      'hunk @@ -1,2 +1,2 @@',
      'ctx Stays',
      'del -- signed',
      'add ++ b/other.md',
    ])
  }
  // A line that belongs to no file is dropped, not an error.
  expect(parseUnifiedDiff('+No file\n')).toEqual([])
})
