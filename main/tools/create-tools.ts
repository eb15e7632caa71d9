import { userDataPath } from '../system/user-data.ts'
import { LooksFolder } from './looks.ts'

export function createTools() {
  return { looks: new LooksFolder(userDataPath('looks')) }
}
