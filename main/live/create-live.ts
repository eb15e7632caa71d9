import { ChatRuntime, type ChatRuntimeOptions } from './chat-runtime.ts'
import { HelperFeed } from './helper-feed.ts'

type Needs = Pick<ChatRuntimeOptions, 'settings' | 'lettaSignIn' | 'runtime' | 'emit' | 'higherRooms'>

export function createLive({ settings, lettaSignIn, runtime, emit, higherRooms }: Needs) {
  const helpers = new HelperFeed()
  return {
    helpers,
    live: new ChatRuntime({ settings, lettaSignIn, runtime, emit, higherRooms, helpers }),
    atQuit: { close: [async () => helpers.saveNow()] },
  }
}
