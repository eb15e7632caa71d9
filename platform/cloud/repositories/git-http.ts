// git's own web service, for one repository: requests and answers pass through as they come.
import { spawn } from 'node:child_process'
import { answered, type Call, HttpError } from '../http/router.ts'
import { GIT_ENVIRONMENT } from './git.ts'

/** Answers a call for `rest` ("info/refs", "git-upload-pack", "git-receive-pack") below the repository's address. */
export async function serveGit(call: Call, folder: string, rest: string, mayWrite: boolean): Promise<typeof answered> {
  // A push or fetch first asks for "info/refs" with the service in the query, then posts to the
  // service by name. Looking at both lets the check below refuse a push at its first step already.
  const service = rest === 'info/refs' ? call.query.get('service') : rest
  if (service === 'git-receive-pack' && !mayWrite) throw new HttpError(403, 'This repository may only be read.')
  const { headers } = call.incoming
  const header = (name: string) => String(headers[name] ?? '')
  const child = spawn('git', ['http-backend'], {
    env: {
      ...GIT_ENVIRONMENT,
      GIT_PROJECT_ROOT: folder,
      GIT_HTTP_EXPORT_ALL: '1',
      PATH_INFO: `/${rest}`,
      REQUEST_METHOD: call.method,
      QUERY_STRING: call.query.toString(),
      CONTENT_TYPE: header('content-type'),
      HTTP_CONTENT_ENCODING: header('content-encoding'),
      HTTP_GIT_PROTOCOL: header('git-protocol'),
      GIT_PROTOCOL: header('git-protocol'),
      REMOTE_USER: 'letta',
      REMOTE_ADDR: '127.0.0.1',
      // Without a length the body is read to its end, as a chunked one must be.
      ...(headers['content-length'] && { CONTENT_LENGTH: headers['content-length'] }),
    },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  // git may end before it has read the whole body. Without a listener the broken pipe would be an
  // uncaught error and end the process.
  child.stdin.on('error', () => {})
  call.incoming.pipe(child.stdin)
  // A caller who leaves early takes the git process along.
  call.outgoing.on('close', () => child.kill())

  let head = Buffer.alloc(0)
  await new Promise<void>((resolve, reject) => {
    child.on('error', reject)
    // "close" comes after the output has ended, so no piece can still follow. If no head was sent
    // by then, a 500 can still be answered.
    child.on('close', () => {
      if (!call.outgoing.headersSent) reject(new HttpError(500, 'The repository could not be served.'))
      else resolve()
    })
    child.stdout.on('data', (piece: Buffer) => {
      if (call.outgoing.headersSent) {
        // A slow caller pauses git's output until the response has drained; otherwise a big
        // repository would pile up in memory.
        if (!call.outgoing.write(piece)) {
          child.stdout.pause()
          call.outgoing.once('drain', () => child.stdout.resume())
        }
        return
      }
      head = Buffer.concat([head, piece])
      // The head ends at an empty line and may come in several pieces, so they are gathered until
      // it is whole.
      const end = head.indexOf('\r\n\r\n')
      if (end < 0) return
      const fields = head
        .subarray(0, end)
        .toString('utf8')
        .split('\r\n')
        .map(line => line.split(/:\s*/, 2) as [string, string])
      // CGI gives the status as a field: "Status: 404 Not Found" becomes 404, and no such field
      // means 200.
      const status = Number.parseInt(fields.find(([name]) => name === 'Status')?.[1] ?? '200', 10)
      call.outgoing.writeHead(status, Object.fromEntries(fields.filter(([name]) => name !== 'Status')))
      // The same piece may already hold the start of the body. It stays bytes, as packs are
      // binary.
      call.outgoing.write(head.subarray(end + 4))
    })
  })
  call.outgoing.end()
  return answered
}
