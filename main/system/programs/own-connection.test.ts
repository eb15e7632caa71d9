import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { isOwnConnection, lsofShowsOwn, netstatProcess } from './own-connection.ts'

async function knockedAt(knock: (port: number) => void): Promise<Socket> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  knock((server.address() as AddressInfo).port)
  const [socket] = (await once(server, 'connection')) as [Socket]
  onTestFinished(() => void socket.destroy())
  return socket
}

const hasLsof = () => {
  try {
    return execFileSync('lsof', ['-v'], { stdio: 'ignore' }) === null
  } catch {
    return false
  }
}

test('a program of this user is let in', async () => {
  const socket = await knockedAt(port => {
    const client = connect(port, '127.0.0.1')
    onTestFinished(() => void client.destroy())
  })
  expect(await isOwnConnection(socket)).toBe(true)
  if (hasLsof()) expect(await isOwnConnection(socket, 'darwin')).toBe(true)
})

test('nobody hides behind the port of one, from another address of this computer', async () => {
  const socket = await knockedAt(port => {
    const client = connect({ port, host: '127.0.0.1', localAddress: '127.0.0.2' })
    onTestFinished(() => void client.destroy())
  })
  expect(await isOwnConnection(socket)).toBe(false)
})

// Only root can play another user.
test.runIf(process.getuid?.() === 0).each(['', '.end()'])(
  'a program of another user is not: connect()%s',
  async end => {
    const socket = await knockedAt(port => {
      const script = `require('node:net').connect(${port}, '127.0.0.1')${end}`
      const child = spawn(process.execPath, ['-e', script], { uid: 65534, gid: 65534, cwd: '/', stdio: 'inherit' })
      onTestFinished(() => void child.kill('SIGKILL'))
    })
    if (end) await once(socket.resume(), 'end')
    expect(await isOwnConnection(socket)).toBe(false)
    if (hasLsof()) expect(await isOwnConnection(socket, 'darwin')).toBe(false)
  },
)

test('what lsof and netstat list is read by its columns', () => {
  const ports = { theirs: 50123, ours: 49800 }
  const sockets = (user: number) =>
    `p7\nu0\nf3\nn127.0.0.1:49800->127.0.0.1:50123\np9\nu${user}\nf20\nn127.0.0.1:50123->127.0.0.1:49800\n`
  expect(lsofShowsOwn(sockets(501), ports, 501)).toBe(true)
  expect(lsofShowsOwn(sockets(502), ports, 501)).toBe(false)
  const listing = `
Aktive Verbindungen

  Proto  Lokale Adresse         Remoteadresse          Status           PID
  TCP    127.0.0.1:49800        127.0.0.1:50123        HERGESTELLT      1200\r
  TCP    127.0.0.1:50123        127.0.0.1:49800        HERGESTELLT      4711\r
`
  expect(netstatProcess(listing, ports)).toBe(4711)
  expect(netstatProcess(listing, { theirs: 1, ours: 2 })).toBeNull()
})
