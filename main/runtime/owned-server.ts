import type { RuntimeEndpoint, RuntimeManager } from './runtime-manager.ts'
import type { RuntimeStartOptions } from './runtime-process.ts'

/** The runtime as the connection holds it, over all restarts. Each `on…` keeps the latest listener. */
export interface OwnedServer {
  /** New after every restart. */
  readonly endpoint: RuntimeEndpoint
  close(): void
  onLost(listener: (reason: string) => void): void
  onRecovered(listener: (endpoint: RuntimeEndpoint) => void): void
  onStuck(listener: (reason: string) => void): void
}

/** Completes once the runtime is ready, however many restarts that takes; fails when the manager gives up. */
export function startOwnedServer(
  manager: RuntimeManager,
  options: RuntimeStartOptions,
  signal?: AbortSignal,
): Promise<OwnedServer> {
  // The copy tells this start from every other, so that closing late never stops a newer one.
  const start = { ...options }
  const { promise, resolve, reject } = Promise.withResolvers<OwnedServer>()
  let endpoint: RuntimeEndpoint | null = null
  let startFailure = ''
  let lost = (_reason: string) => {}
  let recovered = (_endpoint: RuntimeEndpoint) => {}
  let stuck = (_reason: string) => {}

  const close = () => {
    manager.off('ready', onReady).off('exited', onExited).off('stuck', onStuck)
    signal?.removeEventListener('abort', cancel)
    manager.stop(start)
  }
  const fail = (error: unknown) => {
    close()
    reject(error)
  }
  const cancel = () => fail(new Error('The runtime connection was cancelled.'))
  /** Another start took this one's place: what happens now is no longer its own. */
  const overtaken = () => {
    if (manager.runs(start)) return false
    cancel()
    return true
  }

  const onReady = (next: RuntimeEndpoint) => {
    if (overtaken()) return
    const first = !endpoint
    endpoint = next
    if (first) resolve(server)
    else recovered(next)
  }
  const onExited = ({ reason }: { reason: string }) => {
    if (overtaken()) return
    if (endpoint) lost(reason || 'The runtime stopped unexpectedly.')
    else startFailure = reason
  }
  const onStuck = (reason: string) => {
    if (overtaken()) return
    if (endpoint) stuck(reason)
    else fail(new Error(startFailure ? `${reason}\n${startFailure}` : reason))
  }
  const server: OwnedServer = {
    get endpoint() {
      return endpoint!
    },
    close,
    onLost: listener => (lost = listener),
    onRecovered: listener => (recovered = listener),
    onStuck: listener => (stuck = listener),
  }

  if (signal?.aborted) {
    cancel()
    return promise
  }
  manager.on('ready', onReady).on('exited', onExited).on('stuck', onStuck)
  signal?.addEventListener('abort', cancel)
  manager.start(start).catch(fail)
  return promise
}
