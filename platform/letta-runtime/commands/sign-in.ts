// "connect": signs in to a provider. This runtime has no provider's real sign-in; it goes through the same steps with a
// page of its own on this computer and connects the practice plan.
//
// SIGN_IN_PLAY makes a test's run of it: "confirm" (confirmed at once), "ask" (a question without a line feed first),
// "fail", "endless" (nothing after the code), "split" (the link comes in two pieces, then it is confirmed).
import { randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import type { CommandLine } from '../command-line.ts'
import { find } from '../models/connections.ts'
import { accountAccess, stateFolder } from '../open-store.ts'
import { openConnections } from '../runtime.ts'
import { callService } from '../store/account-service.ts'

const LOCAL = { codex: 'openai-codex-oauth' }
/** The kinds of the account's providers that are connected by signing in, by their id in its catalogue. */
const ACCOUNT: Record<string, { name: string; provider_type: string }> = {
  codex: { name: 'chatgpt-plus-pro', provider_type: 'chatgpt_oauth' },
  grok: { name: 'lc-xai', provider_type: 'xai' },
  'openrouter-oauth': { name: 'openrouter-oauth', provider_type: 'openrouter' },
}

const write = (text: string) => new Promise(written => process.stdout.write(text, written))

export async function signIn({ backend, words }: CommandLine, env: NodeJS.ProcessEnv): Promise<void> {
  const id = words[1]
  if (!id) throw new Error('Usage: letta.js connect <provider>')
  const play = env.SIGN_IN_PLAY
  const save = backend === 'api' ? accountSave(id, env) : localSave(id)
  if (play === 'ask') {
    await write('Sign-in requires input: Which workspace? (blank for the first) ')
    const lines = createInterface({ input: process.stdin })
    const { value: answer } = await lines[Symbol.asyncIterator]().next()
    lines.close()
    await write(`\nWorkspace: ${answer || 'the first'}\n`)
  }
  if (play === 'fail') throw new Error('Sign-in failed: the provider refused it.')

  const code = `${randomBytes(2).toString('hex')}-${randomBytes(2).toString('hex')}`.toUpperCase()
  const { url, confirmed, close } = await confirmationPage(code)
  await write('This runtime can’t reach the provider itself; this connects a practice plan.\n')
  if (play === 'split') {
    await write(`Open ${url.slice(0, 12)}`)
    await wait(100)
    await write(`${url.slice(12)}\n`)
  } else await write(`Open ${url}\n`)
  await write(`and enter code: ${code}\n`)
  if (play === undefined || play === 'endless') await confirmed
  close()
  await save()
  await write('Connected.\n')
}

function localSave(id: string): () => Promise<void> {
  const provider = find(Object.hasOwn(LOCAL, id) ? LOCAL[id as keyof typeof LOCAL] : id)
  if (!provider.is_oauth || !provider.provider_name)
    throw new Error(`${provider.display_name} has no sign-in that could be used here; this failed.`)
  const connection = { providerId: provider.id, name: provider.provider_name, authType: 'oauth' } as const
  return () => openConnections(stateFolder()).save(connection)
}

function accountSave(id: string, env: NodeJS.ProcessEnv): () => Promise<void> {
  const provider = ACCOUNT[id]
  if (!provider) throw new Error(`The account has no sign-in for "${id}"; this failed.`)
  const account = accountAccess('api', env)!
  const body = { ...provider, api_key: `practice-${randomBytes(16).toString('hex')}`, signed_in: true }
  return async () => {
    await callService(account, 'POST /v1/providers', { body })
  }
}

/** A page on this computer where the person enters the code. */
async function confirmationPage(code: string) {
  const { promise: confirmed, resolve } = Promise.withResolvers<void>()
  const page = (text: string) =>
    `<!doctype html><meta charset="utf-8"><title>Practice sign-in</title><body style="font:16px system-ui;max-width:32rem;margin:4rem auto">${text}`
  const form =
    '<h1>Practice sign-in</h1><p>Enter the code that the application shows.</p><form method="post"><input name="code" autofocus aria-label="Code"> <button>Connect</button></form>'
  const server = createServer(async (request, response) => {
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    if (request.method !== 'POST') return response.end(page(form))
    let body = ''
    for await (const piece of request) body += piece
    if (new URLSearchParams(body).get('code')?.trim().toUpperCase() !== code) {
      return response.end(page(`<p>That is not the code.</p>${form}`))
    }
    response.end(page('<h1>Connected</h1><p>You can close this page.</p>'), () => resolve())
  })
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/device`
  const close = () => {
    server.close()
    server.closeAllConnections()
  }
  return { url, confirmed, close }
}
