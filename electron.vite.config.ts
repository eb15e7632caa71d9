import { globSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import tailwind from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'electron-vite'
import { buildValues } from './bridge/build-values.ts'
import { requestSchemas } from './bridge/requests/index.ts'
import { buildValue } from './main/settings/build-values.ts'
import { buildFolder } from './platform/build-folder.ts'
import { DEFAULT_PROMPT } from './platform/letta-runtime/default-prompt.ts'
import { runtimePins } from './platform/letta-runtime/pins.ts'

const at = (path: string) => resolve(import.meta.dirname, path)
const into = (path: string) => resolve(buildFolder, path)

/** What runs in a thread of its own is a file of its own; see main/system/worker.ts. */
const workers = Object.fromEntries(
  globSync('main/**/*.worker.ts', { cwd: import.meta.dirname }).map(path => [basename(path, '.ts'), at(path)]),
)

/** The page has no environment, so these are read from the build's. No key may be among them. */
const gifMediaHost = buildValue('gifMediaHost')
const givenValues = JSON.stringify({
  gifMediaHost,
  gifSiteUrl: buildValue('gifSiteUrl'),
  elevenLabsUrl: buildValue('elevenLabsUrl'),
})

/** Where the page may show pictures from, beside its own. */
const { lettaChatHost } = buildValues
const imageSources = [gifMediaHost && `https://${gifMediaHost}`, lettaChatHost && `https://${lettaChatHost}/artifacts/`]

export default defineConfig({
  main: {
    define: { __RUNTIME_PINS__: runtimePins(), __GIVEN_VALUES__: givenValues },
    build: {
      outDir: into('out/main'),
      sourcemap: true,
      // Built in, it loads in half the time.
      externalizeDeps: { exclude: ['zod'] },
      rollupOptions: {
        input: { index: at('main/app/main.ts'), ...workers },
        output: { chunkFileNames: '[name]-[hash].js' },
      },
    },
  },
  // The page is sandboxed: its bridge script has to be one CommonJS file.
  preload: {
    define: { REQUEST_NAMES: JSON.stringify(Object.keys(requestSchemas)) },
    build: {
      outDir: into('out/preload'),
      externalizeDeps: false,
      rollupOptions: {
        input: { bridge: at('bridge/preload.ts') },
        output: { format: 'cjs', entryFileNames: '[name].cjs' },
      },
    },
  },
  renderer: {
    root: at('renderer'),
    plugins: [react(), tailwind()],
    define: {
      __GIVEN_VALUES__: givenValues,
      'import.meta.env.IMAGE_SOURCES': JSON.stringify(imageSources.filter(Boolean).join(' ')),
      'import.meta.env.LETTA_DEFAULT_PROMPT': JSON.stringify(DEFAULT_PROMPT),
    },
    build: {
      outDir: into('out/renderer'),
      sourcemap: true,
      // A smaller page is on screen sooner.
      minify: true,
      // The page takes fonts from files only.
      assetsInlineLimit: 0,
      // Nothing is downloaded: what the first frame needs may be one large file.
      chunkSizeWarningLimit: 2_000,
      rollupOptions: { input: at('renderer/index.html') },
    },
  },
})
