import type { AccountAccess } from '../account-service.ts'
import { git } from './git.ts'

/** Runs a git command that speaks to the account's repository at `url`. */
export async function accountGit(access: AccountAccess, url: string, folder: string, args: string[]): Promise<void> {
  const credentials = Buffer.from(`letta:${await access.token()}`).toString('base64')
  const certificates = process.env.TALLOWMERE_CERTIFICATES
  // In the environment, since everybody can read a command line; after the settings that the person's git needs.
  const settings = {
    [`http.${url}.extraHeader`]: `Authorization: Basic ${credentials}`,
    // Git for Windows opens a window for a password where the sign-in has ended, and waits for it.
    [`credential.${url}.helper`]: '',
    'http.followRedirects': 'false',
    'http.lowSpeedLimit': '1',
    'http.lowSpeedTime': '15',
    ...(certificates && { 'http.sslCAInfo': certificates }),
  }
  const before = Number(process.env.GIT_CONFIG_COUNT ?? 0)
  const env = Object.entries(settings).flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${before + index}`, key],
    [`GIT_CONFIG_VALUE_${before + index}`, value],
  ])
  const count = String(before + Object.keys(settings).length)
  await git(folder, args, { env: { ...Object.fromEntries(env), GIT_CONFIG_COUNT: count, GIT_ASKPASS: '' } })
}
