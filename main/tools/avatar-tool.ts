// A companion changes its own picture.

import { existsSync } from 'node:fs'
import { extname } from 'node:path'
import { nativeImage } from 'electron'
import type { Looks } from '../../bridge/records/agents.ts'
import { pictureType } from '../../ground/files/picture-type.ts'
import { checkLocalPath, resolveWithoutNetwork } from '../system/local-path.ts'
import { type AgentTool, answered, textArgument } from './agent-tool.ts'
import { readFileUpTo } from './local-media.ts'
import { LIMITS, type LooksFolder } from './looks.ts'

const AVATAR_TOOL_NAME = 'set_my_picture'
const EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp']
const LARGEST_SOURCE = 12 * 1024 * 1024
const SIZE = 256

export const createAvatarTool = (
  looks: LooksFolder,
  agentId: string,
  onChanged: (looks: Looks) => void,
): AgentTool => ({
  name: AVATAR_TOOL_NAME,
  label: 'Change my picture',
  description:
    'Change your own profile picture in Tallowmere (shown in the sidebar, beside your replies and on notifications) to an image file: one you just made with generate_image (use the saved path it returned) or one the user named. Square-cropped and scaled down for you. The user is asked before it changes.',
  parameters: {
    type: 'object',
    properties: { path: { type: 'string', description: 'Full path of a PNG, JPEG or WebP file on this computer.' } },
    required: ['path'],
  },
  execute: answered(async args => {
    const path = textArgument(args.path).trim()
    onChanged(looks.setLookImage(agentId, 'avatar', asAvatar(await readSource(path), path)))
    return "Done: that's your picture now."
  }),
})

const extensionOf = (path: string) => extname(path).toLowerCase()

async function readSource(path: string): Promise<Buffer> {
  if (path === '') throw new Error('Give the path of an image file (PNG, JPEG or WebP).')
  const full = await resolveWithoutNetwork(await checkLocalPath(path))
  if (!existsSync(full)) throw new Error(`There's no file at ${path}.`)
  if (!EXTENSIONS.includes(extensionOf(path))) throw new Error('The picture must be a PNG, JPEG or WebP file.')
  const bytes = await readFileUpTo(full, LARGEST_SOURCE)
  if (!bytes) throw new Error('That image is too large (12 MB at most).')
  return bytes
}

/** The largest centred square, no larger than it is ever shown, as a data URL. */
function asAvatar(bytes: Buffer, path: string): string {
  const image = nativeImage.createFromBuffer(bytes)
  if (image.isEmpty()) {
    // The window can show a WebP, which the main process can't decode on every system.
    const fitsAsItIs =
      extensionOf(path) === '.webp' && pictureType(bytes) === 'image/webp' && bytes.length <= LIMITS.avatar
    if (!fitsAsItIs) throw new Error("That image couldn't be read.")
    return `data:image/webp;base64,${bytes.toString('base64')}`
  }
  const { width, height } = image.getSize()
  const side = Math.min(width, height)
  const [x, y] = [Math.floor((width - side) / 2), Math.floor((height - side) / 2)]
  const square = width === height ? image : image.crop({ x, y, width: side, height: side })
  const picture = side > SIZE ? square.resize({ width: SIZE, height: SIZE, quality: 'best' }) : square
  return `data:image/png;base64,${picture.toPNG().toString('base64')}`
}
