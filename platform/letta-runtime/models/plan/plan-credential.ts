import { failureText } from '../../system/failure-text.ts'
import { explanation, sentence } from '../asking/explanation.ts'
import type { Connections, PlanCredential, SavedConnection } from '../connections/connections.ts'
import { ModelFailure } from '../model.ts'

/** A long answer must not outlive its token. */
const RENEW_BEFORE_MS = 5 * 60 * 1_000

/**
 * The credential of the connected ChatGPT plan, renewed when it is about to end, or when its token was just `refused`. A
 * renewal spends the old one, so whoever has waited for another process takes what that one got.
 */
export async function planCredential(connections: Connections, refused?: string): Promise<PlanCredential> {
  await connections.refresh()
  const found = credentialIn(connections.all)
  if (found.access !== refused && found.expires - Date.now() > RENEW_BEFORE_MS) return found
  const { renewed } = await import('./plan-sign-in.ts')
  try {
    await connections.change(async saved => {
      if (credentialIn(saved).refresh !== found.refresh) return saved
      const credential = await renewed(found).catch(error => Promise.reject(notRenewed(error, found)))
      return saved.map(connection => (connection.credential ? { ...connection, credential } : connection))
    })
  } catch (error) {
    if (found.access === refused || found.expires <= Date.now()) throw error
  }
  return credentialIn(connections.all)
}

function credentialIn(connections: SavedConnection[]): PlanCredential {
  const credential = connections.find(connection => connection.credential)?.credential
  if (!credential) throw new ModelFailure('No ChatGPT plan is connected.')
  return credential
}

function notRenewed(error: unknown, { access, refresh }: PlanCredential): ModelFailure {
  const text = failureText(error)
  const why = explanation(text, [access, refresh])
  return /\((?:400|401|403)\)/.test(text)
    ? new ModelFailure(
        sentence('The sign-in to ChatGPT has ended, so disconnect it in the settings and sign in again', why),
      )
    : new ModelFailure(sentence('The sign-in to ChatGPT could not be renewed', why), { retryable: true })
}
