// The runtime program: a server that keeps agents and runs their turns, and a few commands beside it.

import { messageOf } from '../../ground/message-of.ts'
import '../../ground/slow-lines.ts'
import { parseCommandLine } from './command-line.ts'
import { searchMessages } from './commands/search-messages.ts'
import { runListener } from './server/listener.ts'
import { runServer } from './server/server.ts'
import { endWhenLeftAlone } from './system/left-alone.ts'

const USAGE = 'Usage: letta.js [--backend local|api] server | messages search | connect | channel-gateway'

// Else Windows would take a `git.exe` that lies in a memory for git. A recovery's runtime inherits next to nothing.
if (process.platform === 'win32') process.env.NoDefaultCurrentDirectoryInExePath = '1'

async function run(): Promise<void> {
  const line = parseCommandLine(process.argv.slice(2), process.env)
  switch (line.words[0]) {
    case 'server':
      return line.options['computer-name'] === undefined
        ? await runServer(line, process.env)
        : await runListener(line, process.env)
    case 'messages':
      if (line.words[1] === 'search') return await searchMessages(line, process.env)
      throw new Error(USAGE)
    case 'connect':
      endWhenLeftAlone()
      return await (await import('./commands/sign-in.ts')).signIn(line, process.env)
    case 'channel-gateway':
      return await (await import('./gateway/gateway.ts')).runGateway(line, process.env)
    // Not for people: the server starts these in threads of their own.
    case 'shrink-picture':
      return (await import('./tools/shrink-picture.ts')).shrinkPicture()
    case 'read-pdf':
      return await (await import('./tools/read-pdf.ts')).readPdf()
    default:
      throw new Error(USAGE)
  }
}

run().catch(error => {
  console.error(messageOf(error))
  process.exit(1)
})
