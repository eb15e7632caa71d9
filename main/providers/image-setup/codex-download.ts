import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { isOfficialDownloadUrl } from './codex-release.ts'
import { CodexInstallError, writeFailure } from './install-error.ts'

export const MAX_DOWNLOAD_BYTES = 600 * 1024 * 1024
const MAX_REDIRECTS = 5
const BLOCK_BYTES = 1024 * 1024

export type Fetch = (address: string, init: RequestInit) => Promise<Response>

interface Download {
  fetch: Fetch
  signal: AbortSignal
  /** Null when the size isn't known. */
  onProgress(fraction: number | null): void
}

/** Streams the package into a file; gives its SHA-256. */
export async function download(address: string, path: string, { fetch, signal, onProgress }: Download) {
  const { body, headers } = await requestOfficial(address, fetch, signal)
  const total = Number(headers.get('content-length')) || 0
  const hash = createHash('sha256')
  async function* counted() {
    let bytes = 0
    for await (const chunk of body) {
      bytes += chunk.length
      if (bytes > MAX_DOWNLOAD_BYTES) {
        throw new CodexInstallError('The download was far larger than a Codex package should be, so it was stopped.')
      }
      hash.update(chunk)
      onProgress(total > 0 ? Math.min(1, bytes / total) : null)
      yield chunk
    }
  }
  try {
    await writeFile(path, inBlocks(counted()), { signal })
  } catch (error) {
    await body.cancel().catch(() => {})
    throw writeFailure(error)
  }
  return hash.digest('hex')
}

/**
 * Gathers the pieces in one block, which is filled anew once it is written. Each piece is given back at once: left to
 * the garbage collector, those that waited for the disk would pile up, the more the larger the package.
 */
async function* inBlocks(pieces: AsyncIterable<Uint8Array<ArrayBuffer>>): AsyncGenerator<Uint8Array> {
  const block = Buffer.alloc(BLOCK_BYTES)
  let filled = 0
  for await (const piece of pieces) {
    for (let taken = 0; taken < piece.length; ) {
      const part = piece.subarray(taken, taken + BLOCK_BYTES - filled)
      block.set(part, filled)
      taken += part.length
      filled = (filled + part.length) % BLOCK_BYTES
      if (filled === 0) yield block
    }
    // A piece that is only a part of its memory shares that with others.
    if (piece.length === piece.buffer.byteLength) piece.buffer.transfer(0)
  }
  yield block.subarray(0, filled)
}

/** Follows redirects by hand, so that nothing is asked of anybody else. */
async function requestOfficial(first: string, fetch: Fetch, signal: AbortSignal) {
  let address = first
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!isOfficialDownloadUrl(address)) {
      throw new CodexInstallError(
        redirects === 0
          ? 'Tallowmere only downloads Codex from its official release page.'
          : 'The download was redirected somewhere unofficial, so it was stopped before anything was requested.',
      )
    }
    const init = { redirect: 'manual', signal, headers: { Accept: 'application/octet-stream' } } as const
    const { ok, status, headers, body } = await fetch(address, init)
    if (ok && body) return { body, headers }
    await body?.cancel().catch(() => {})
    if (status < 300 || status > 399) {
      throw new CodexInstallError(
        `Codex couldn't be downloaded (the release page answered ${status}). Check your internet connection and try again.`,
      )
    }
    const location = headers.get('location')
    if (!location) {
      throw new CodexInstallError('The release page redirected the download without saying where, so it was stopped.')
    }
    address = URL.parse(location, address)?.href ?? ''
  }
  throw new CodexInstallError('The download was redirected too many times, so it was stopped.')
}
