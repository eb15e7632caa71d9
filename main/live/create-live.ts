/*
 * Creates one `HelperFeed` and shares it between `Live` and the quit step, so that quitting saves
 * the very record that `Live` uses.
 */
import { HelperFeed } from './helper-feed.ts'
import { Live, type LiveOptions } from './live.ts'

type Needs = Pick<LiveOptions, 'settings' | 'lettaSignIn' | 'runtime' | 'emit' | 'higherRooms'>

export function createLive({ settings, lettaSignIn, runtime, emit, higherRooms }: Needs) {
  const helpers = new HelperFeed()
  return {
    helpers,
    live: new Live({ settings, lettaSignIn, runtime, emit, higherRooms, helpers }),
    atQuit: { close: [async () => helpers.saveNow()] },
  }
}
