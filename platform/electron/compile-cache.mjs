// Loaded before the application: keeps what Node made of its program files for the next start. It is JavaScript because
// TypeScript needs a parser first, which takes longer than all the rest of a start from the cache.
import { enableCompileCache } from 'node:module'
import { resolve } from 'node:path'

// Beside `out/main/index.js`, so that it goes with the build that it belongs to.
enableCompileCache(resolve(process.argv[1], '../../cache'))
