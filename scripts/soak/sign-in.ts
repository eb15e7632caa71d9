// The person is signed in to an account too, while their companions live on this computer.

import type { LivedInProfile } from '../../e2e/fixture/lived-in-profile.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { listenOnLoopback } from '../../platform/loopback.fixture.ts'

/** The service keeps no token, so whoever wants to look for them notes them on their way. */
export async function startAccount() {
  // Renewed five minutes before its end, and so every minute.
  const cloud = await startCloud({ expiresIn: 360 })
  const tokens: string[] = []
  const passage = await listenOnLoopback(async (request, response) => {
    try {
      const headers = { 'content-type': request.headers['content-type']! }
      const body = Buffer.concat(await request.toArray())
      const answer = await fetch(`${cloud.signInUrl}${request.url}`, { method: 'POST', headers, body })
      const text = await answer.text()
      tokens.push(...[...text.matchAll(/_token":"([^"]+)"/g)].map(([, token]) => token!))
      response.writeHead(answer.status, { 'content-type': 'application/json' }).end(text)
    } catch (error) {
      response.destroy(error as Error)
    }
  })
  return {
    tokens,
    env: {
      TALLOWMERE_LETTA_SIGN_IN_URL: passage.url,
      TALLOWMERE_LETTA_CLOUD_API_URL: cloud.apiUrl,
      TALLOWMERE_LETTA_OAUTH_CLIENT_ID: 'tallowmere',
    },
    async signIn({ application, ask }: LivedInProfile): Promise<void> {
      const signedIn = ask.signInWithLetta()
      const address = await eventually(async () => {
        for (const note of await application.controls.noted()) if (note.kind === 'url') return note.target
        throw new Error('No browser was opened.')
      })
      await application.startAgain(cloud.authorize(address))
      await signedIn
      await ask.updateSettings({ backend: 'local' })
    },
    async close(): Promise<void> {
      passage.close()
      await cloud.close()
    },
  }
}
