// The person is signed in to an account too, while their companions live on this computer.

import { startCloud } from '../../platform/cloud/index.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { listenOnLoopback } from '../../platform/loopback.fixture.ts'
import type { Household } from './household.ts'

export type Account = Awaited<ReturnType<typeof startAccount>>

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
    /** Each account has one companion, which the other must never see. */
    async signIn(household: Household, account: string): Promise<void> {
      const { application, ask } = household.profile
      household.browsed.length = 0
      const signedIn = ask.signInWithLetta()
      signedIn.catch(() => {})
      const address = await eventually(async () => {
        await household.collectNotifications()
        const [first] = household.browsed
        if (!first) throw new Error('No browser was opened.')
        return first
      })
      await application.startAgain(cloud.authorize(address, { account }))
      await signedIn
      const names = (await ask.listAgents()).map(({ name }) => name)
      if (names.length === 0) await ask.createAgent({ name: account })
      else if (names.some(name => name !== account)) household.ledger.fault(`${account} is shown ${names.join(', ')}.`)
      else household.ledger.count('accounts met again')
    },
    async close(): Promise<void> {
      passage.close()
      await cloud.close()
    },
  }
}
