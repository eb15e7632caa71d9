/*
 * Declares two readings below a root folder, by relative path.
 */
import { z } from 'zod'
import { read } from '../request.ts'
import { climbs, text } from '../rules.ts'

const root = text(4000)
/**
 * May be empty, unlike a file's path. Only a whole ".." segment is refused: "a..b" passes.
 */
const folderPath = text(4000).refine(path => !climbs(path), 'No ..')
const filePath = z
  .string()
  .min(1)
  .max(4000)
  .refine(path => !climbs(path), 'No ..')

export const workingFolderRequests = {
  listDirectory: read<{ folders: string[]; files: string[]; more: boolean }>().with(root, folderPath),
  readWorkingFile: read<string>().with(root, filePath),
}
