import { globSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { defineConfig } from 'vitest/config'
import { DEFAULT_PROMPT } from './platform/letta-runtime/default-prompt.ts'
import { runtimePins } from './platform/letta-runtime/pins.ts'
import { LongestFirst } from './scripts/longest-first.ts'

const shared = {
  define: {
    __RUNTIME_PINS__: runtimePins(),
    'import.meta.env.LETTA_DEFAULT_PROMPT': JSON.stringify(DEFAULT_PROMPT),
  },
  resolve: { alias: { electron: resolve(import.meta.dirname, 'platform/electron/index.ts') } },
}

/** Tests start the same programs hundreds of times: they are compiled once. The walks leave that to the application. */
const env = { NODE_COMPILE_CACHE: resolve(import.meta.dirname, 'node_modules/.cache/compiled') }

/** What is waited for gets its time on a busy computer too; it costs nothing where it comes at once. */
const expect = { poll: { timeout: 30_000 } }

/** A module that a test replaces stays so as long as its process, so these share none. */
const nodeTests = globSync('{ground,bridge,main,platform,scripts}/**/*.test.ts', { cwd: import.meta.dirname })
const replacing = nodeTests.filter(path =>
  readFileSync(resolve(import.meta.dirname, path), 'utf8').includes('vi.mock('),
)

const node = {
  globalSetup: 'scripts/built-runtime.fixture.ts',
  setupFiles: 'scripts/as-found.fixture.ts',
  env,
  expect,
  testTimeout: 120_000,
  hookTimeout: 60_000,
}

export default defineConfig({
  test: {
    // What the application logs is worth reading where a test fails.
    silent: 'passed-only',
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        ...shared,
        test: {
          ...node,
          name: 'node',
          include: nodeTests,
          exclude: replacing,
          isolate: false,
        },
      },
      { ...shared, test: { ...node, name: 'node alone', include: replacing } },
      {
        ...shared,
        test: {
          name: 'page',
          environment: 'happy-dom',
          include: ['renderer/**/*.test.{ts,tsx}'],
          setupFiles: ['scripts/as-found.fixture.ts', 'renderer/ui/fixture/one-page.ts'],
          isolate: false,
          env,
          expect,
          testTimeout: 60_000,
        },
      },
      // The running application.
      {
        ...shared,
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          setupFiles: 'scripts/as-found.fixture.ts',
          isolate: false,
          // After the others, and fewer at once: each walk has a browser, a main process and a runtime at work.
          sequence: { groupOrder: 1 },
          maxWorkers: '50%',
          expect,
          testTimeout: 180_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
})
