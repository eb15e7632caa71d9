import type { Emit } from '../live/live.ts'
import type { Settings } from '../settings/settings-store.ts'
import { userDataPath } from '../system/user-data.ts'
import { LooksFolder } from './looks.ts'
import { everydayTools, pictureTool } from './own-tools.ts'

export function createTools({ settings, emit }: { settings: Settings; emit: Emit }) {
  const looks = new LooksFolder(userDataPath('looks'))
  return { looks, everydayTools: everydayTools(settings), pictureTool: pictureTool(looks, emit) }
}
