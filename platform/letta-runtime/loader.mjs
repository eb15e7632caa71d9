// How `letta.js` begins. The program's modules stand in it packed, so that its one digest covers them all, and yet none
// is compiled before it is imported: a library behind `await import()` costs a start next to nothing.
import { enableCompileCache, registerHooks } from 'node:module'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { inflateRawSync } from 'node:zlib'

/** `modules`: the source of each, deflated and in base64, by its file name. */
export async function run(modules) {
  const folder = `${import.meta.url}/`
  const packedAt = url => (url.startsWith(folder) ? modules[url.slice(folder.length)] : undefined)
  registerHooks({
    resolve(specifier, context, next) {
      const url = specifier.startsWith('./') ? new URL(specifier, context.parentURL ?? folder).href : specifier
      return packedAt(url) === undefined ? next(specifier, context) : { url, shortCircuit: true }
    },
    load(url, context, next) {
      const packed = packedAt(url)
      if (packed === undefined) return next(url, context)
      return { format: 'module', source: inflateRawSync(Buffer.from(packed, 'base64')), shortCircuit: true }
    },
  })
  // In the home, not among the temporary files, where another user could put compiled code of their own.
  enableCompileCache(join(homedir(), '.letta', 'compile-cache'))
  await import(`${folder}main.js`)
}
