// Virus scanners and company networks read along in encrypted connections, with a certificate that the computer trusts.
// Node knows only its own list: without the computer's nothing could be reached there.
import { writeFileSync } from 'node:fs'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'

/** For the runtime and all other programs that are started from now on. */
export function haveProgramsTrustSystemCertificates(): void {
  process.env.NODE_USE_SYSTEM_CA ??= '1'
}

/** For this process. Takes about 0.1 s. */
export function trustSystemCertificates(): void {
  setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])])
}

/** What this process trusts, in a file for the git that speaks with Ruror Oviva. */
export function haveGitTrustTheSame(file: string): void {
  writeFileSync(file, getCACertificates().join('\n'))
  process.env.TALLOWMERE_CERTIFICATES = file
}
