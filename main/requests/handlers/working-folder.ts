/*
 * Lists folders and reads files of a working folder, passing the runtime's control along with the
 * root and path from the request.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { workingFolderRequests } from '../../../bridge/requests/working-folder.ts'
import { listDirectory, readWorkingFile } from '../../runtime/working-folder.ts'
import type { Services } from '../services.ts'

export const workingFolderHandlers = ({ live: { control } }: Services) =>
  ({
    listDirectory: (root, path) => listDirectory(control, root, path),
    readWorkingFile: (root, path) => readWorkingFile(control, root, path),
  }) satisfies Handlers<typeof workingFolderRequests>
