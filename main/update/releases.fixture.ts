// A maker's release folder on this computer, for tests.

import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { serveOnLoopback } from '../../platform/loopback.fixture.ts'
import type { Release } from './release-record.ts'

const keys = () => generateKeyPairSync('ed25519')

export async function playReleases() {
  const files = new Map<string, string>()
  const asked: string[] = []
  // Content is looked up at each request, so a test can replace or remove a file after publishing
  // it.
  const { url } = await serveOnLoopback(({ url }, response) => {
    const name = url!.slice('/releases/'.length)
    asked.push(name)
    const content = files.get(name)
    response.writeHead(content === undefined ? 404 : 200).end(content)
  })
  const maker = keys()

  return {
    url: `${url}/releases/`,
    key: maker.publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    /** What is served, by name. */
    files,
    /** The names that were asked for since the last call. */
    asked: () => asked.splice(0),
    // Each call overwrites `latest.json`, so the last one published is the newest release even
    // when its version is lower. Installers of earlier calls stay in `files`.
    publish(version: string, program: string, notes: Release['notes'] = null, signedBy = maker) {
      const installer = {
        file: `tallowmere-${version}`,
        size: Buffer.byteLength(program),
        sha256: createHash('sha256').update(program).digest('hex'),
      }
      // Signed and sent as the same text, because the signature covers exact bytes; an object
      // serialised twice might differ.
      const release = JSON.stringify({
        version,
        notes,
        installers: { [`${process.platform}-${process.arch}`]: installer },
      })
      // Ed25519 hashes by itself, so no digest is named; `verify` gets `null` as well.
      const signature = sign(null, Buffer.from(release), signedBy.privateKey).toString('base64')
      files.set(installer.file, program)
      files.set('latest.json', JSON.stringify({ release, signature }))
    },
    anotherMaker: keys(),
  }
}
