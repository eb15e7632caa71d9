// The order of the tests: the longest first, so that the short ones fill the gaps at the end.
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** These take minutes, which their size doesn't tell; one that is missing here costs some seconds at the end. */
const LONGEST =
  /(e2e\/(accessibility\/\w+-profile|handover\/|memory|lived-in)|recovery\/(handover\/[^/]+\.test|restore\/\w+-restores|cloud-copy)|models\/asking\/providers|moves\/moves|electron\/window)/

/**
 * Then by what each took the last time, or on a fresh checkout by its size. Walks and other tests take turns: a walk has a
 * browser, a main process and a runtime at work, and a computer has enough with a few of them at once.
 */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    const { long = [], other = [] } = Object.groupBy(sorted, file => (LONGEST.test(file.moduleId) ? 'long' : 'other'))
    const { walk = [], rest = [] } = Object.groupBy([...long, ...other], ({ project }) =>
      project.name === 'e2e' ? 'walk' : 'rest',
    )
    return [...walk.flatMap(file => [file, ...rest.splice(0, 1)]), ...rest]
  }
}
