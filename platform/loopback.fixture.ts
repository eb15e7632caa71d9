// The servers that tests and benchmarks play, on this computer.
import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'

export interface Certificate {
  key: string
  cert: string
}

/** For "localhost", 127.0.0.1 and further names; a program trusts it through a file in `NODE_EXTRA_CA_CERTS`. */
export async function loopbackCertificate(...names: string[]): Promise<Certificate> {
  const { generate } = await import('selfsigned')
  const hosts = ['localhost', ...names].map(value => ({ type: 2 as const, value }))
  const made = await generate([{ name: 'commonName', value: 'localhost' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    extensions: [{ name: 'subjectAltName', altNames: [...hosts, { type: 7, ip: '127.0.0.1' }] }],
  })
  return { key: made.private, cert: made.cert }
}

/** A server on a free port, which its caller closes. With a certificate it speaks HTTPS. */
export async function listenOnLoopback(answer: RequestListener, certificate?: Certificate) {
  const server = certificate ? createTlsServer(certificate, answer) : createServer(answer)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  return {
    server,
    port,
    url: `${certificate ? 'https' : 'http'}://127.0.0.1:${port}`,
    close(): void {
      server.close()
      server.closeAllConnections()
    },
  }
}

/** The same, ending with the running test. */
export async function serveOnLoopback(answer: RequestListener, certificate?: Certificate) {
  const { onTestFinished } = await import('vitest')
  const served = await listenOnLoopback(answer, certificate)
  onTestFinished(served.close)
  return served
}
