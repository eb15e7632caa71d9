// The one release of Codex that Tallowmere installs: where it comes from, and where it lies afterwards.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { buildValues } from '../../../bridge/build-values.ts'

/** The digests in `build-values.ts` belong to this version, and change with it. */
export const CODEX_VERSION = '0.167.0'
const CODEX_RELEASE_TAG = `rust-v${CODEX_VERSION}`
/**
 * The release address begins with the first host. The whole list decides which addresses count as
 * official.
 */
const DOWNLOAD_HOSTS = buildValues.codexDownloadHosts

export type Triple = keyof typeof buildValues.codexDigests

/**
 * Keyed by Node's own names for platform and processor. The type allows just the triples that have
 * an entry among the digests, so a new one needs its digest entry first.
 */
const TRIPLES: Record<string, Triple> = {
  'win32 x64': 'x86_64-pc-windows-msvc',
  'win32 arm64': 'aarch64-pc-windows-msvc',
  'darwin x64': 'x86_64-apple-darwin',
  'darwin arm64': 'aarch64-apple-darwin',
  'linux x64': 'x86_64-unknown-linux-musl',
  'linux arm64': 'aarch64-unknown-linux-musl',
}

export const codexTriple = (platform: string = process.platform, arch: string = process.arch): Triple | null =>
  TRIPLES[`${platform} ${arch}`] ?? null

export const notPublished = (platform: string = process.platform, arch: string = process.arch) =>
  `OpenAI doesn't publish Codex for this kind of computer (${platform} ${arch}), so Tallowmere can't set it up here.`

const codexPackageName = (triple: Triple) => `codex-package-${triple}.tar.gz`

export const codexPackageUrl = (triple: Triple) =>
  `https://${DOWNLOAD_HOSTS[0]}/openai/codex/releases/download/${CODEX_RELEASE_TAG}/${codexPackageName(triple)}`

export const codexEntryPoint = (triple: Triple) => (triple.includes('windows') ? 'bin/codex.exe' : 'bin/codex')

/**
 * With the version in its name, as in 0.167.0-x86_64-unknown-linux-musl, a new release gets a new
 * folder and an older one no longer counts as installed.
 */
export const codexInstallDir = (root: string, triple: Triple) => join(root, `${CODEX_VERSION}-${triple}`)

/** The program's path, once it is installed. */
export function managedCodexBinary(root: string, triple: Triple | null): string | null {
  // The folder alone isn't enough: installCodex needs the null to install again where the program
  // has gone.
  const path = triple && join(codexInstallDir(root, triple), codexEntryPoint(triple))
  return path && existsSync(path) ? path : null
}

/**
 * The host must match exactly, so github.com.evil.test fails, and so does a port other than the
 * usual one unless it is listed. An address that can't be parsed gives false instead of an error.
 */
export function isOfficialUrl(address: string, hosts: string[]): boolean {
  const url = URL.parse(address)
  return url?.protocol === 'https:' && !url.username && !url.password && hosts.includes(url.host)
}

export const isOfficialDownloadUrl = (address: string) => isOfficialUrl(address, DOWNLOAD_HOSTS)
