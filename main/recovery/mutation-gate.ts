import { Refusal } from '../../bridge/refusal.ts'

const BEING_MADE =
  'A recovery copy is being created. Wait for it to finish before changing the connection or backup folder.'
const CHANGE_RUNS = 'Wait for the current settings or data change before recovery.'

/**
 * Keeps recovery and ordinary changes apart: recovery starts only while no change runs, and meanwhile every change is
 * refused. Each check and what follows from it happen in one step of the event loop, so nothing slips in between.
 */
export class MutationGate {
  #restoring = false
  #ordinaryMutations = 0
  readonly #onChange: (restoring: boolean) => void

  /** `onChange` is told when changes begin to be refused, and when they are taken again. */
  constructor(onChange: (restoring: boolean) => void = () => {}) {
    this.#onChange = onChange
  }

  get isRestoring(): boolean {
    return this.#restoring
  }

  /** Runs an ordinary change. */
  withRecoveryMutation = async <Result>(run: () => Promise<Result>): Promise<Result> => {
    this.assertRecoveryIdle()
    this.#ordinaryMutations += 1
    try {
      return await run()
    } finally {
      this.#ordinaryMutations -= 1
    }
  }

  /** Runs what creates, opens or hands over a recovery copy. */
  async recoveryOperation<Result>(run: () => Promise<Result>): Promise<Result> {
    this.assertRecoveryCanStart()
    this.#setRestoring(true)
    try {
      return await run()
    } finally {
      this.#setRestoring(false)
    }
  }

  #setRestoring(restoring: boolean): void {
    this.#restoring = restoring
    this.#onChange(restoring)
  }

  assertRecoveryIdle(): void {
    if (this.#restoring) throw new Refusal(BEING_MADE, { reason: 'retry-later' })
  }

  assertRecoveryCanStart(): void {
    this.assertRecoveryIdle()
    if (this.#ordinaryMutations > 0) throw new Refusal(CHANGE_RUNS)
  }
}
