// Loaded with `node --import`: from here on `import … from 'electron'` gives the module beside this file.
import { registerHooks } from 'node:module'
import { isMainThread } from 'node:worker_threads'
import { startEarly } from './chromium/chromium.ts'

const module = new URL('./index.ts', import.meta.url).href

registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron'
      ? { url: module, format: 'module-typescript', shortCircuit: true }
      : next(specifier, context),
})

// Child processes and threads that inherit this argument end by themselves.
if (isMainThread && process.send === undefined) {
  process.execArgv = []
  // The application lives until it quits, also without a window.
  setInterval(() => {}, 2 ** 30)
  startEarly()
}
