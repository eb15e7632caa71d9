import { z } from 'zod'
import { request } from '../request.ts'
import { climbs, text } from '../rules.ts'

const root = text(4000)
const folderPath = text(4000).refine(path => !climbs(path), 'No ..')
const filePath = z
  .string()
  .min(1)
  .max(4000)
  .refine(path => !climbs(path), 'No ..')

export const workingFolderRequests = {
  listDirectory: request<{ folders: string[]; files: string[] }>().with(root, folderPath),
  readWorkingFile: request<string>().with(root, filePath),
}
