// What a look at a ChatGPT plan costs beyond asking the runtime, when the file of readings is as full as it gets.

import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type AppServerClient, openAppServerClient } from '#letta-client'
import { Application } from '../../e2e/fixture/application.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'
import { program, startRuntime } from './runtime.ts'

/**
 * Times the window's look at a plan against the same requests sent straight to the runtime. One
 * runtime serves both: the application reaches it through its environment, and the bare client
 * through a socket of its own. The application runs once to write a real file of readings, which
 * is then filled up while it is closed, and runs again for the measured rounds. The two ways
 * alternate in each round.
 */
const ROUNDS = 50
const ADDED_MS = 20

export const measure: Measure = async () => {
  const env: NodeJS.ProcessEnv = { LETTA_BACKEND: 'remote' }
  const application = new Application({ env })
  const home = mkdtempSync(join(tmpdir(), 'bench-plan-'))
  const signIn = [program, '--backend', 'local', 'connect', 'codex']
  // Signs in with the same home that the runtime gets next, so the connection has to exist before
  // startRuntime.
  execFileSync(process.execPath, signIn, { env: { HOME: home, SIGN_IN_PLAY: 'confirm' } })
  const runtime = await startRuntime(home)
  // The address is known only once the runtime listens. It goes into the object that the
  // application was given, and must be there before the first start.
  Object.assign(env, { LETTA_SERVER_URL: runtime.url, LETTA_SERVER_TOKEN: runtime.authToken })
  const client = await openAppServerClient({ url: runtime.url, authToken: runtime.authToken })
  try {
    await application.start()
    // look throws until the plan can be read, and eventually tries again. This first success comes
    // before fill, which needs a file with readings to copy.
    await eventually(() => look(application))
    await application.quit()
    fill(join(application.userData, 'gpt-usage-readings.json'))
    await application.start()
    // Repeated after the restart, so that starting up doesn't fall into the first measured round.
    await eventually(() => look(application))

    const ours: number[] = []
    const bare: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await look(application))
      bare.push(await askBare(client))
    }
    return [
      {
        what: "the window's look at a plan, with 2,880 readings kept",
        ms: median(ours),
        reference: { what: 'its three requests, sent bare', ms: median(bare) },
        goal: { ms: median(bare) + ADDED_MS },
      },
    ]
  } finally {
    client.close()
    await runtime.end()
    await application.end()
  }
}

const look = ({ page }: Application) =>
  page.evaluate(async () => {
    const began = performance.now()
    const { usage, resets } = await bridge.getGptUsage(true)
    if (!usage || !resets) throw new Error("The plan wasn't read.")
    return performance.now() - began
  })

async function askBare(client: AppServerClient): Promise<number> {
  function ask(type: string) {
    const request_id = client.nextRequestId(type)
    // Picks the reply by its request id, so two questions that are under way together each get
    // their own.
    return client.request({ type, request_id, target: 'local' }, frame => frame.request_id === request_id, {})
  }
  const began = performance.now()
  await ask('list_connect_providers')
  // These two go out together after the first has been answered, so the reference costs one round
  // trip and then the slower of two.
  await Promise.all([ask('chatgpt_usage_read'), ask('chatgpt_rate_limit_reset_credits_list')])
  return performance.now() - began
}

/** Both limits of this plan and of five earlier ones get 240 readings. */
function fill(path: string): void {
  const file = JSON.parse(readFileSync(path, 'utf8'))
  // The last two readings serve as patterns, one for each limit.
  const limits: { scope: string }[] = file.readings.slice(-2)
  const scopes = [...'12345'].map(digit => `${digit.repeat(32)}#0`).concat(limits[0]!.scope)
  // One time per hour, oldest first: from 240 hours ago to one hour ago.
  const times = Array.from({ length: 240 }, (_, hour) => new Date(Date.now() - (240 - hour) * 3_600_000).toISOString())
  // 240 times, 6 scopes and 2 limits make 2,880 readings, in order of time. Scope and time come
  // after the spread, so they replace those of the pattern.
  const readings = times.flatMap(at => scopes.flatMap(scope => limits.map(limit => ({ ...limit, scope, at }))))
  writeFileSync(path, JSON.stringify({ ...file, readings }))
}
