/*
 * Reads and changes pictures and styling; each request answers with `Looks`, the changes included.
 */
import { z } from 'zod'
import type { Looks } from '../records/agents.ts'
import { read, request } from '../request.ts'
import { agentId, id, text } from '../rules.ts'

/** A companion, or "me" for the person. */
const target = id
const kind = z.enum(['avatar', 'background'])
/**
 * Only base64 data URLs of these three types pass; a web address or a GIF fails.
 */
const picture = text(4_000_000).regex(/^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/]+=*$/, 'Not a picture.')

/**
 * `#1A2b3C` is a valid accent, `#fff` isn't. Null and a missing `accent` are distinct inputs.
 */
const style = z.strictObject({
  accent: z
    .string()
    .regex(/^#[0-9A-Fa-f]{6}$/)
    .nullable()
    .optional(),
  blur: z.number().min(0).max(40).optional(),
})

export type LookStyle = z.output<typeof style>

export const lookRequests = {
  getLooks: read<Looks>().with(),
  setLookImage: request<Looks>().with(target, kind, picture),
  clearLookImage: request<Looks>().with(target, kind),
  setLookStyle: request<Looks>().with(agentId, style),
}
