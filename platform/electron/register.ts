// Loaded with `node --import`: from here on `import … from 'electron'` gives the module beside this file.
import { registerHooks } from 'node:module'

const module = new URL('./index.ts', import.meta.url).href

registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron'
      ? { url: module, format: 'module-typescript', shortCircuit: true }
      : next(specifier, context),
})
