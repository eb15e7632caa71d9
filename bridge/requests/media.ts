import { z } from 'zod'
import { isGifAddress } from '../gif-address.ts'
import { read, request } from '../request.ts'
import { chatId, text } from '../rules.ts'

export interface GifItem {
  id: string
  title: string
  url: string
  preview: string
  width: number
  height: number
  page: string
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
  openFileLink: request<{ opened: boolean; path: string | null; message: string | null }>().with(
    href,
    workingFolder,
    chatId.nullable().optional(),
  ),
  openLettaComputer: request().with(chatId),
  listGifs: read<GifItem[]>().with(query),
  /** The file's bytes as base64. */
  fetchGif: request<string>().with(gifAddress),
}
