/*
 * Stages a slow line and checks that a connection still comes about on it. A server in a process
 * of its own is halted while its queue fills up, so that the first packet of the next connection
 * is lost. Importing `slow-lines.ts` is enough to set the longer wait that the last connection
 * relies on.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect, type LookupFunction, type Socket, type TcpNetConnectOpts } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { unreachedCode } from './error-code.ts'
import './slow-lines.ts'

/**
 * The system picks the port, and the printed line tells the test which.
 */
const SERVER = `require('node:net').createServer(socket => socket.on('error', () => {}))
  .listen({ port: 0, host: '127.0.0.1', backlog: 1 }, function () { console.log(this.address().port) })`

/** The second address leads nowhere, as on a line without IPv6. */
const lookup: LookupFunction = (_host, _options, answer) =>
  answer(null, [
    { address: '127.0.0.1', family: 4 },
    { address: '::1', family: 6 },
  ])

/** With its queue full, the system drops the first packet of a connection, which is sent again after a second. */
async function startFullServer() {
  const server = spawn(process.execPath, ['--eval', SERVER])
  const sockets: Socket[] = []
  // Registered before the first wait, so that the server ends even if the start fails.
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy()
    // A halted process would not act on a gentler signal until it goes on.
    server.kill('SIGKILL')
  })
  const port = Number((await once(server.stdout, 'data'))[0])
  function open(options: Partial<TcpNetConnectOpts> = {}) {
    const socket = connect({ host: 'server.test', port, lookup, ...options })
    sockets.push(socket.on('error', () => {}))
    return once(socket, 'connect')
  }
  // The halted server accepts nobody, while the system still queues connections for it.
  server.kill('SIGSTOP')
  for (let count = 0; count < 4; count++) open({ host: '127.0.0.1' }).catch(() => {})
  await new Promise(resolve => setTimeout(resolve, 100))
  return { server, open }
}

test.skipIf(process.platform !== 'linux')('a connection comes about on a slow line too', async () => {
  const { server, open } = await startFullServer()
  // Ten milliseconds are over before the lost packet is sent again, and the second address fails
  // too.
  const failure = await open({ autoSelectFamilyAttemptTimeout: 10 }).catch(error => error)
  // `fetch` wraps the failure, so the code must also be found in its cause.
  for (const told of [failure, new TypeError('fetch failed', { cause: failure })])
    expect(unreachedCode(told)).toBe('ETIMEDOUT')
  const opened = open()
  // Later than a quarter of a second, but before the packet comes again after one.
  setTimeout(() => server.kill('SIGCONT'), 400)
  await opened
})
