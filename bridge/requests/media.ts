import { z } from 'zod'
import { isGifAddress } from '../chat/gif-address.ts'
import { read, request } from '../request.ts'
import { chatId, text } from '../rules.ts'

export interface GifItem {
  id: string
  title: string
  /** Of the GIF itself, to be sent. */
  url: string
  /** Of a small picture, to choose by. */
  preview: string
  /** Of the GIF; 0 when unknown. */
  width: number
  height: number
  /** Where people find it on the web. */
  page: string
}

export interface FileLinkResult {
  /** In its program, or shown in its folder. */
  opened: boolean
  /** Of the file; of one that wasn't opened what the link names. */
  path: string
  /** For the person, when nothing was opened. */
  message: string | null
}

const path = z.string().min(1).max(4000)
const imagePath = path.regex(/\.(?:png|jpe?g|webp)$/i)
const audioPath = path.regex(/\.(?:mp3|wav|ogg|oga|opus|m4a|aac|flac|webm)$/i)
const query = text(100)
const gifAddress = text(1000).refine(address => isGifAddress(address))
const href = text(4000)
const workingFolder = text(4000).nullable()

export const mediaRequests = {
  /** As a data URL. */
  readImageFile: read<string>().with(imagePath),
  readAudioFile: read<string>().with(audioPath),
  revealAudioFile: request().with(audioPath),
  openFileLink: request<FileLinkResult>().with(href, workingFolder, chatId.nullable().optional()),
  /** Never opens anything: it fails with the reason. */
  openLettaComputer: request().with(chatId),
  listGifs: read<GifItem[]>().with(query),
  /** The file's bytes as base64. */
  fetchGif: request<string>().with(gifAddress),
}
