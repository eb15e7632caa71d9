/*
 * Reports whether the image programs are installed and signed in, and starts or cancels their
 * setup. Starting answers with a `sessionId`, which the window must keep because cancelling takes
 * it.
 */
import { z } from 'zod'
import { read, request } from '../request.ts'
import { id } from '../rules.ts'

/** The programs that make images, as their setup shows them. */
export interface ImageConnectStatus {
  codex: {
    supported: boolean
    installed: boolean
    source: 'user' | 'managed' | null
    version: string | null
    signedIn: boolean
    authMode: 'chatgpt' | 'api-key' | 'other' | null
    detail: string
    busy: boolean
  }
  grok: { installed: boolean; signedIn: boolean }
}

/**
 * The short form, alike for both programs; `ImageConnectStatus` tells more about `codex`.
 */
interface EngineStatus {
  installed: boolean
  signedIn: boolean
}

const step = z.enum(['install', 'login'])
const mode = z.enum(['browser', 'device'])
const sessionId = id

export const imageRequests = {
  imageConnectStatus: read<ImageConnectStatus>().with(),
  startImageSetup: request<{ sessionId: string }>().with(step, mode.optional()),
  cancelImageSetup: request().with(sessionId),
  imageEngineStatus: read<{ codex: EngineStatus; grok: EngineStatus }>().with(),
}
