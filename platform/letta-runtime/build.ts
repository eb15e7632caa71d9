// Makes `build/patched-runtime`, the folder from which the runtime is started, and `build/runtime-pins.json`, by which the
// application knows it again.
import { hash } from 'node:crypto'
import { copyFileSync, existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { rgPath } from '@vscode/ripgrep'
import { build, type Rolldown } from 'vite'
import { builtRuntime as folder, pinsFile } from './pins.ts'
import { VERSION } from './server/version.ts'

const root = resolve(import.meta.dirname, '../..')

const sha256 = (data: string | Buffer) => hash('sha256', data)

/** The digest of all that the script is made from. */
function digestOfSources(): string {
  const made = ['platform/letta-runtime/**/*.{ts,mjs}', 'platform/letta-runtime/on-path/*', 'ground/**/*.ts']
  const paths = globSync(made, { cwd: root, exclude: ['**/*.test.ts'] }).sort()
  const installed = readFileSync(join(root, 'package-lock.json'))
  const parts = paths.map(path => `${path}\n${sha256(readFileSync(join(root, path)))}`)
  return sha256([...parts, sha256(installed)].join('\n'))
}

/** Gives the folder with the runtime as it is now. */
export async function buildRuntime(): Promise<string> {
  const upstreamSha256 = digestOfSources()
  if (isCurrent(upstreamSha256)) return folder
  // Made beside the folder and moved in piece by piece, the manifest last: a start in between finds old or new files.
  const fresh = `${folder}.${process.pid}`
  const script = await bundle()
  for (const made of [fresh, folder]) mkdirSync(join(made, 'on-path'), { recursive: true })
  writeFileSync(join(fresh, 'letta.js'), script)
  copyFileSync(join(import.meta.dirname, 'policy.mjs'), join(fresh, 'tallowmere-runtime-policy.mjs'))
  const searchProgram = basename(rgPath)
  copyFileSync(rgPath, join(fresh, searchProgram))
  const opener = 'on-path/xdg-open'
  copyFileSync(join(import.meta.dirname, opener), join(fresh, opener))
  const digestOf = (name: string) => sha256(readFileSync(join(fresh, name)))
  const pins = {
    version: VERSION,
    upstreamSha256,
    artifactSha256: digestOf('letta.js'),
    policySha256: digestOf('tallowmere-runtime-policy.mjs'),
  }
  const json = (value: object) => `${JSON.stringify(value, null, 2)}\n`
  writeFileSync(join(fresh, 'package.json'), json({ name: '@letta-ai/letta-code', version: VERSION, type: 'module' }))
  writeFileSync(join(fresh, 'manifest.json'), json(pins))
  for (const name of [
    searchProgram,
    opener,
    'package.json',
    'tallowmere-runtime-policy.mjs',
    'letta.js',
    'manifest.json',
  ]) {
    renameSync(join(fresh, name), join(folder, name))
  }
  rmSync(fresh, { recursive: true })
  writeFileSync(`${pinsFile}.${process.pid}`, json(pins))
  renameSync(`${pinsFile}.${process.pid}`, pinsFile)
  return folder
}

/** The whole program as one script: the loader, then a module for the start and one for each `import()`. */
async function bundle(): Promise<string> {
  const { output } = (await build({
    configFile: false,
    logLevel: 'warn',
    root: import.meta.dirname,
    // Optional native parts of `ws`, which does without them.
    define: { 'process.env.WS_NO_BUFFER_UTIL': '"1"', 'process.env.WS_NO_UTF_8_VALIDATE': '"1"' },
    // Discord's REST client in the form that stands on `fetch` is half the size; its socket does without `zlib-sync`.
    resolve: { alias: { '@discordjs/rest': join(root, 'node_modules/@discordjs/rest/dist/web.mjs') } },
    ssr: { noExternal: true, target: 'node' },
    build: {
      ssr: join(import.meta.dirname, 'main.ts'),
      write: false,
      target: 'node24',
      minify: false,
      rollupOptions: {
        external: ['zlib-sync'],
        output: { format: 'es', entryFileNames: 'main.js', chunkFileNames: '[name].js', comments: { jsdoc: false } },
      },
    },
  })) as Rolldown.RolldownOutput
  const modules = output.flatMap(file => (file.type === 'chunk' ? [`"${file.fileName}": "${packed(file.code)}",`] : []))
  const loader = readFileSync(join(import.meta.dirname, 'loader.mjs'), 'utf8')
  return [loader, 'await run({', ...modules, '})', ''].join('\n')
}

/** Node reads past it several times as fast as past the text itself. */
const packed = (source: string) => deflateRawSync(source).toString('base64')

function isCurrent(upstreamSha256: string): boolean {
  if (!existsSync(pinsFile) || !existsSync(join(folder, 'manifest.json'))) return false
  const pins = readFileSync(pinsFile, 'utf8')
  return (
    pins === readFileSync(join(folder, 'manifest.json'), 'utf8') && JSON.parse(pins).upstreamSha256 === upstreamSha256
  )
}

if (import.meta.main) await buildRuntime()
