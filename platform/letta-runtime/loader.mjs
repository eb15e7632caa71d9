// How `letta.js` begins. The program's modules stand in it as texts, so that its one digest covers them all, and yet none
// is compiled before it is imported: a library behind `await import()` costs a start next to nothing.
import { enableCompileCache, registerHooks } from 'node:module'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** `modules`: the source of each by its file name. */
export async function run(modules) {
  const folder = `${import.meta.url}/`
  const sourceAt = url => (url.startsWith(folder) ? modules[url.slice(folder.length)] : undefined)
  registerHooks({
    resolve(specifier, context, next) {
      const url = specifier.startsWith('./') ? new URL(specifier, context.parentURL ?? folder).href : specifier
      return sourceAt(url) === undefined ? next(specifier, context) : { url, shortCircuit: true }
    },
    load(url, context, next) {
      const source = sourceAt(url)
      return source === undefined ? next(url, context) : { format: 'module', source, shortCircuit: true }
    },
  })
  // In the home, not among the temporary files, where another user could put compiled code of their own.
  enableCompileCache(join(homedir(), '.letta', 'compile-cache'))
  await import(`${folder}main.js`)
}
