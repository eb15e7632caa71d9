// The order of the tests: the longest first, so that the short ones fill the gaps at the end.
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** These take minutes, which their size doesn't tell; one that is missing here costs some seconds at the end. */
const LONGEST =
  /(e2e\/(accessibility\/\w+-profile|handover\/|memory|lived-in|two-desktops|followups|long-chat)|recovery\/(handover\/[^/]+\.test|restore\/\w+-restores|cloud-copy)|models\/asking\/providers|moves\/moves|turns\/repeats|electron\/window)/

/** Then by what each took the last time, or on a fresh checkout by its size. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    const { long = [], other = [] } = Object.groupBy(sorted, file => (LONGEST.test(file.moduleId) ? 'long' : 'other'))
    return [...long, ...other]
  }
}
