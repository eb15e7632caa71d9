// Loaded before the application: keeps what Node made of its program files for the next start. It is JavaScript because
// TypeScript needs a parser first, which takes longer than all the rest of a start from the cache.
import { enableCompileCache } from 'node:module'
import { fileURLToPath } from 'node:url'

enableCompileCache(fileURLToPath(new URL('../node_modules/.cache/node', import.meta.url)))
