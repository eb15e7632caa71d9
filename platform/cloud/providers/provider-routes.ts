/*
 * Checks the input of the provider calls with zod schemas and hands it to the account's
 * `providers` and `planUsage`. Calls about a ChatGPT plan first go through `planOf`, which turns
 * an optional name into that of a connected plan or ends in a 404. The three model calls share
 * `passOn`: it looks up the provider by the model's handle, sends the request on with the stored
 * key, and streams the reply back.
 */
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { z } from 'zod'
import type { Account } from '../account.ts'
import { bodyOf } from '../http/input.ts'
import { answered, HttpError } from '../http/router.ts'
import type { Routes } from '../routes.ts'
import { addressOf, headersOf } from './provider-addresses.ts'

const key = z.object({ api_key: z.string(), base_url: z.url({ protocol: /^https?$/ }).optional() })
const endpoint = key.extend({ provider_type: z.string().min(1) })
const creation = endpoint.extend({ name: z.string().min(1).max(200), signed_in: z.boolean().default(false) })

const spend = z.object({ provider_name: z.string(), idempotency_key: z.string().min(1), reset_id: z.string() })

/** The name of a ChatGPT plan that is connected; any that is when none is asked for. */
async function planOf({ providers }: Account, name: string | null): Promise<string> {
  const plans = (await providers.list()).filter(({ provider_type }) => provider_type === 'chatgpt_oauth')
  // Without a name the first plan in the list is taken. A name that belongs to another kind of
  // provider counts as not found.
  const plan = plans.find(known => name === null || known.name === name)
  if (!plan) throw new HttpError(404, 'No ChatGPT plan is connected to this account.')
  return plan.name
}

const PLAN_CREDITS = '/v1/providers/chatgpt-rate-limit-reset-credits'

export const providerRoutes: Routes = {
  'GET /v1/providers/chatgpt-usage': async ({ query }, account) =>
    account.planUsage.usage(await planOf(account, query.get('provider_name'))),
  [`GET ${PLAN_CREDITS}`]: async ({ query }, account) =>
    account.planUsage.credits(await planOf(account, query.get('provider_name'))),
  [`POST ${PLAN_CREDITS}/consume`]: async (call, account) => {
    const { provider_name, idempotency_key, reset_id } = await bodyOf(call, spend)
    // `planOf` has to come first: `PlanUsage` makes a new plan for any name it is given, so an
    // unconnected one must end in the 404 before that.
    return account.planUsage.consume(await planOf(account, provider_name), idempotency_key, reset_id)
  },

  'GET /v1/providers': (_call, { providers }) => providers.list(),
  'POST /v1/providers/check': async (call, { providers }) => {
    await providers.check(await bodyOf(call, endpoint))
  },
  'POST /v1/providers': async (call, { providers }) => {
    // What is left in `given` is the endpoint: type, key and perhaps a base address.
    const { name, signed_in, ...given } = await bodyOf(call, creation)
    await providers.create(name, given, signed_in)
  },
  'PATCH /v1/providers/:id': async (call, { providers }) => providers.update(call.params.id!, await bodyOf(call, key)),
  'DELETE /v1/providers/:id': ({ params }, { providers }) => providers.remove(params.id!),
  'GET /v1/models/': (_call, { providers }) => providers.models(),

  // A runtime asks the account's models here, so that the keys stay with the account.
  'POST /v1/chat/completions': passOn('/chat/completions'),
  'POST /v1/responses': passOn('/responses'),
  'POST /v1/messages': passOn('/messages'),
}

/** To the same interface of the model's provider. */
function passOn(path: string): Routes[string] {
  // `passOn` is called while `providerRoutes` is being built, which works only because function
  // declarations are hoisted. As a `const` down here it would throw on loading.
  return async (call, { providers }) => {
    // A loose object keeps the fields it doesn't know, such as messages and tools. A plain one
    // would strip them before they reach the provider.
    const request = await bodyOf(call, z.looseObject({ model: z.string() }))
    // The handle "lc-openai/org/small" gives the model "org/small", and this replaces the handle
    // in the body sent on.
    const { model, ...provider } = await providers.endpointOf(request.model)
    const address = addressOf(provider)
    if (!address) throw new HttpError(400, `The model ${request.model} can't be reached from here.`)
    const beta = call.incoming.headers['anthropic-beta']
    const given = new AbortController()
    // When the caller hangs up, the provider's request is aborted too, so it doesn't go on
    // generating for nobody.
    call.outgoing.on('close', () => given.abort())
    const reply = await fetch(`${address}${path}`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        ...(typeof beta === 'string' && { 'anthropic-beta': beta }),
        ...headersOf(provider),
      },
      body: JSON.stringify({ ...request, model }),
      signal: given.signal,
    }).catch(() => {
      throw new HttpError(502, `The provider can't be reached at ${new URL(address).host}.`)
    })
    // The provider's refusal of a key must not read as a refusal of the caller's own token.
    const status = reply.status === 401 || reply.status === 403 ? 400 : reply.status
    // Only these two headers are passed on. `fetch` has already unpacked a compressed body, so the
    // provider's length and encoding would no longer fit it. A missing header becomes an empty
    // string and is dropped below.
    const passed = ['content-type', 'retry-after'].flatMap(name => [[name, reply.headers.get(name) ?? '']])
    call.outgoing.writeHead(status, Object.fromEntries(passed.filter(([, value]) => value)))
    // `pipeline` keeps to the caller's pace and ends the response itself; without a body that has
    // to be done by hand.
    if (reply.body) await pipeline(Readable.fromWeb(reply.body as ReadableStream), call.outgoing)
    else call.outgoing.end()
    return answered
  }
}
