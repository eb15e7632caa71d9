import { resolve } from 'node:path'
import { defineConfig } from 'vitest/config'
import { DEFAULT_PROMPT } from './platform/letta-runtime/default-prompt.ts'
import { runtimePins } from './platform/letta-runtime/pins.ts'

const shared = {
  define: {
    __RUNTIME_PINS__: runtimePins(),
    'import.meta.env.LETTA_DEFAULT_PROMPT': JSON.stringify(DEFAULT_PROMPT),
  },
  resolve: { alias: { electron: resolve(import.meta.dirname, 'platform/electron/index.ts') } },
}

export default defineConfig({
  test: {
    // What the application logs is worth reading where a test fails.
    silent: 'passed-only',
    projects: [
      {
        ...shared,
        test: { name: 'node', include: ['{bridge,main,platform,scripts}/**/*.test.ts'], testTimeout: 20_000 },
      },
      {
        ...shared,
        test: {
          name: 'page',
          environment: 'happy-dom',
          include: ['renderer/**/*.test.{ts,tsx}'],
          setupFiles: 'renderer/ui/fixture/patience.ts',
          testTimeout: 60_000,
        },
      },
      // The running application.
      {
        ...shared,
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 180_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
})
