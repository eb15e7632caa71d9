// "connect": signs in to a provider. On this computer that is a ChatGPT plan, by a code that the person enters at OpenAI.
// The stand-in for the account, and tests, go through the same steps with a page on this computer, and get the practice plan.
//
// SIGN_IN_PLAY makes a test's run of it: "confirm" (confirmed at once), "ask" (a question without a line feed first),
// "fail", "endless" (confirmed on the page alone), "split" (the link comes in two pieces, then it is confirmed).
import { randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import type { CommandLine } from '../command-line.ts'
import { explanation, sentence } from '../models/asking/explanation.ts'
import { providerOf } from '../models/connections/catalogue.ts'
import { Connections } from '../models/connections/connections.ts'
import { accountAccess, stateFolder } from '../open-store.ts'
import { callService } from '../store/account-service.ts'
import { failureText } from '../system/failure-text.ts'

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
  if (backend === 'api') await practise(accountSave(id, env), play)
  else {
    const connection = localConnection(id)
    const connections = new Connections(stateFolder())
    if (play) await practise(() => connections.save({ ...connection, isPractice: true }), play)
    else await connections.save({ ...connection, credential: await signInToChatGpt() })
  }
  await write('Connected.\n')
}

async function signInToChatGpt() {
  const { signInToPlan } = await import('../models/plan/plan-sign-in.ts')
  try {
    return await signInToPlan((link, code) => void write(`Open ${link}\nand enter code: ${code}\n`))
  } catch (error) {
    const why = failureText(error).replace(/^fetch failed$/, 'OpenAI can’t be reached')
    throw new Error(sentence('Sign-in failed', explanation(why)))
  }
}

async function practise(save: () => Promise<void>, play: string | undefined): Promise<void> {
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
  await write('This signs in to no provider; it connects a practice plan.\n')
  if (play === 'split') {
    await write(`Open ${url.slice(0, 12)}`)
    await wait(100)
    await write(`${url.slice(12)}\n`)
  } else await write(`Open ${url}\n`)
  await write(`and enter code: ${code}\n`)
  if (play === undefined || play === 'endless') await confirmed
  close()
  await save()
}

function localConnection(id: string) {
  const provider = providerOf(Object.hasOwn(LOCAL, id) ? LOCAL[id as keyof typeof LOCAL] : id)
  if (!provider.is_oauth || !provider.provider_name)
    throw new Error(`${provider.display_name} has no sign-in that could be used here; this failed.`)
  return { providerId: provider.id, name: provider.provider_name, authType: 'oauth' } as const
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
